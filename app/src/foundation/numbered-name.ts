import { extname } from 'node:path';

/** A name for a file whose own is taken: "scan (2).pdf" for "scan.pdf". A name without a number counts as the first. */
export function numberedName(path: string, count: number): string {
  const ending = extname(path);
  return count > 1 ? `${path.slice(0, path.length - ending.length)} (${count})${ending}` : path;
}
