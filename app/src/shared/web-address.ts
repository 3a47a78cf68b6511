export const isWebAddress = (address: string) => /^https?:\/\//i.test(address);

/** For people to read. What isn't well encoded stays as it is. */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Empty when the address holds none. */
export function nameFromUrl(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname.split('/').findLast(Boolean) ?? '');
  } catch {
    return '';
  }
}
