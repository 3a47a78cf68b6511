import { extname } from 'node:path';

/** The path with a number, for a file whose name is taken: "scan (2).pdf". If `count` is 1, the path itself. */
export function numberedName(path: string, count: number): string {
  const ending = extname(path);
  return count > 1 ? `${path.slice(0, path.length - ending.length)} (${count})${ending}` : path;
}
