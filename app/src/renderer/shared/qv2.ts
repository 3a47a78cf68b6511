import type { Qv2 } from '../../shared/channels.ts';

/** The page's only way to the main process. The bridge publishes it before the first script of the page. */
export const qv2 = (globalThis as unknown as { qv2: Qv2 }).qv2;
