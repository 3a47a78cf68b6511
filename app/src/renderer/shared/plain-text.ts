/** Written words for one line: no marks of markdown, and a link as its label. */
export const plainText = (text: string | undefined) =>
  (text ?? '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*_#`>]+/g, '')
    .replace(/\s+/g, ' ')
    .trim();
