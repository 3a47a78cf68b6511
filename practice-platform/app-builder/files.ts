// The files of the app that is open in the app builder.
import { saveVersion, type Contents } from '../apps/app-contents.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';

interface Folder {
  [name: string]: Folder | { type: 'file'; path: string };
}

export function fileRoutes(contentsOf: (call: Call) => Contents): Routes {
  const pathIn = (call: Call, { files }: Contents) => {
    const path = call.query.get('path') ?? '';
    if (!files.has(path)) throw new Refusal(404, 'File not found');
    return path;
  };

  return {
    'GET /api/appfiles/tree': (call) => {
      const tree: Folder = {};
      for (const path of contentsOf(call).files.keys()) {
        const folders = path.split('/');
        const name = folders.pop()!;
        let at = tree;
        for (const folder of folders) at = (at[folder] ??= {}) as Folder;
        at[name] = { type: 'file', path };
      }
      return { body: tree };
    },
    'GET /api/appfiles/content': (call) => {
      const contents = contentsOf(call);
      const path = pathIn(call, contents);
      return { body: { content: contents.files.get(path), file_type: path.split('.').at(-1) } };
    },
    'POST /api/appfiles': (call) => {
      const contents = contentsOf(call);
      const path = asText(call.body.path);
      if (!path) throw new Refusal(422, 'A file needs a path.');
      saveVersion(contents, '');
      contents.files.set(path, asText(call.body.content));
      return { body: { saved: true } };
    },
    'DELETE /api/appfiles': (call) => {
      const contents = contentsOf(call);
      const path = pathIn(call, contents);
      saveVersion(contents, '');
      contents.files.delete(path);
      return { body: { deleted: true } };
    },
  };
}
