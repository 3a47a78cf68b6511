import type { Facts } from '../activity/records.ts';

/** The caller's name, under either of the keys that flows use. Empty if the flow didn't ask for the name. */
export const leadTitle = ({ name, full_name }: Facts): string => name || full_name || '';
