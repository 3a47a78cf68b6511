export const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

/** For people to read. What isn't well encoded stays as it is. */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** An address for people to read: letters of any script and blanks, but no mark that could make it look like another. */
export const readableAddress = (address: string) =>
  address.replace(/(?:%20|%[c-f][0-9a-f](?:%[89ab][0-9a-f])+)+/gi, (part) => {
    const text = decoded(part);
    return /^[\p{L}\p{M}\p{N} ]+$/u.test(text) ? text : part;
  });

/** Empty when the address holds none. */
export function nameFromUrl(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname.split('/').findLast(Boolean) ?? '');
  } catch {
    return '';
  }
}
