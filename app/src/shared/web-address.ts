export const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

export const withoutFragment = (address: string) => address.replace(/#.*/s, '');

/** Decodes the "%…" parts of a text. Returns the text unchanged if its encoding isn't valid, as in "50 %". */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** An address for people. Only letters, digits and blanks are decoded, so it can't look like another address. */
export const readableAddress = (address: string) =>
  address.replace(/(?:%20|%[c-f][0-9a-f](?:%[89ab][0-9a-f])+)+/gi, (part) => {
    const text = decoded(part);
    return /^[\p{L}\p{M}\p{N} ]+$/u.test(text) ? text : part;
  });

/** The file name at the end of an address, or "". */
export function nameFromUrl(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname.split('/').findLast(Boolean) ?? '');
  } catch {
    return '';
  }
}
