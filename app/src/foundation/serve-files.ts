import { readFile } from 'node:fs/promises';
import { join, normalize } from 'node:path';
import { contentTypeOf } from './content-type.ts';

/** Files named with a digest of their content. The browser may cache them, with the compiled code of scripts. */
const neverChanges = /-[A-Z2-7]{8}\.(js|woff2)$/;

/** Answers requests from the files of one folder. */
export function serveFiles(folder: string, headers: Record<string, string> = {}) {
  return async (request: Request): Promise<Response> => {
    const path = normalize(decodeURIComponent(new URL(request.url).pathname));
    try {
      const file = join(folder, path.endsWith('/') ? `${path}index.html` : path);
      const type = contentTypeOf(file).replace(/^text\/.*/, '$&; charset=utf-8');
      const keeping = neverChanges.test(file) ? 'max-age=31536000, immutable' : 'no-store';
      return new Response(await readFile(file), {
        headers: { 'content-type': type, 'cache-control': keeping, ...headers },
      });
    } catch {
      return new Response('404', { status: 404 });
    }
  };
}
