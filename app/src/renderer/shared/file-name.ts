/** The last part of an address's path, decoded if possible. */
export function fileNameOf(url: string): string {
  const last = url.replace(/[?#].*/s, '').replace(/.*\//s, '');
  try {
    return decodeURIComponent(last);
  } catch {
    return last; // a single "%" is part of the name
  }
}
