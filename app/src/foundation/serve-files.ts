import { readFile } from 'node:fs/promises';
import { join, normalize } from 'node:path';
import { contentTypeOf } from './content-type.ts';

/** Answers requests from the files of one folder. */
export function serveFiles(folder: string, headers: Record<string, string> = {}) {
  return async (request: Request): Promise<Response> => {
    const path = normalize(decodeURIComponent(new URL(request.url).pathname));
    try {
      const file = join(folder, path.endsWith('/') ? `${path}index.html` : path);
      const type = contentTypeOf(file).replace(/^text\/.*/, '$&; charset=utf-8');
      return new Response(await readFile(file), {
        headers: { 'content-type': type, 'cache-control': 'no-store', ...headers },
      });
    } catch {
      return new Response('404', { status: 404 });
    }
  };
}
