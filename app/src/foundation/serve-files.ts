import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
};

/** Answers requests from the files of one folder. */
export function serveFiles(folder: string, headers: Record<string, string> = {}) {
  return async (request: Request): Promise<Response> => {
    const path = normalize(decodeURIComponent(new URL(request.url).pathname));
    try {
      const file = join(folder, path.endsWith('/') ? `${path}index.html` : path);
      const type = types[extname(file)] ?? 'application/octet-stream';
      return new Response(await readFile(file), {
        headers: { 'content-type': type, 'cache-control': 'no-store', ...headers },
      });
    } catch {
      return new Response('404', { status: 404 });
    }
  };
}
