/** The last part of the address's path. */
export function fileNameOf(url: string): string {
  const last = url.replace(/[?#].*/s, '').replace(/.*\//s, '');
  try {
    return decodeURIComponent(last);
  } catch {
    return last; // a single "%" is part of the name
  }
}
