import { qv2 } from './qv2.ts';

/** Copies a text. Returns false if the clipboard has refused it. */
export const copyText = (text: string): Promise<boolean> => qv2.copyText(text).catch(() => false);
