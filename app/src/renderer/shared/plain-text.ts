/** Text for a single line: without markdown, and with links replaced by their labels. */
export const plainText = (text: string | undefined) =>
  (text ?? '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*_#`>]+/g, '')
    .replace(/\s+/g, ' ')
    .trim();
