/** The last segment of the address's path. */
export function fileNameOf(url: string): string {
  const last = url.replace(/[?#].*/s, '').replace(/.*\//s, '');
  try {
    return decodeURIComponent(last);
  } catch {
    return last; // a lone "%" is part of the name
  }
}
