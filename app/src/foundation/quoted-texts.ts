// Finds what may be a path in settings and programs.

/** What stands around a path in settings and programs. */
const AROUND = /["'`<>|?;,()[\]{}\r\n]|[=:]\s*/;
/** What stands between the parts of a path, as in `join(shop, '..', 'data')` or `home / 'data' / 'shop.db'`. */
const BETWEEN_PARTS = /(["'])\s*[,/+]\s*\1/g;

/** The texts between the marks that usually stand around a path. */
export const quotedTexts = (text: string): string[] =>
  [text, text.replaceAll(BETWEEN_PARTS, '/')].flatMap((each) => each.split(AROUND));
