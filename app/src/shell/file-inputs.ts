// Makes file inputs of the app's own pages open a dialog of `dialogs.ts` instead of the browser's. On Linux desktops
// without a portal, the browser's dialog would treat Enter and a double click as "Cancel".
import { readdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { unheard, type Session } from './browser/pipe.ts';
import type { Dialogs } from './types.ts';

export async function answerFileInputs(view: Session, dialogs: Dialogs) {
  view.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    if (backendNodeId) unheard(answer(view, backendNodeId, dialogs));
  });
  await view.send('Page.setInterceptFileChooserDialog', { enabled: true });
}

interface Wishes {
  isFolder: boolean;
  multiple: boolean;
  accept: string;
}

async function answer(view: Session, backendNodeId: number, dialogs: Dialogs) {
  // the group keeps the file input in memory even if it isn't in the document
  const objectGroup = `file-input-${backendNodeId}`;
  const { object } = await view.send('DOM.resolveNode', { backendNodeId, objectGroup });
  const objectId = object.objectId!;
  const call = async (functionDeclaration: string, ...values: object[]) =>
    (await view.send('Runtime.callFunctionOn', { objectId, functionDeclaration, arguments: values })).result;
  try {
    const wishes = String((await call(readWishes)).value);
    const { isFolder, multiple, accept } = JSON.parse(wishes) as Wishes;
    const kinds = accept.split(',').map((kind) => kind.trim());
    const folder = isFolder ? await dialogs.folder() : null;
    const files = isFolder
      ? await filesBelow(folder)
      : await dialogs.files({ onlyOne: !multiple, accept: kinds.filter(Boolean) });
    if (!files.length) await call(cancel);
    else if (!folder) await view.send('DOM.setFileInputFiles', { objectId, files });
    else {
      // a folder can't be given to an input in a view, so a second input gets the folder's files and passes them on
      const spare = await call(makeSpare);
      await view.send('DOM.setFileInputFiles', { objectId: spare.objectId, files });
      const paths = files.map((file) => relative(dirname(folder), file));
      await call(takeFolder, { objectId: spare.objectId }, { value: paths });
    }
  } finally {
    unheard(view.send('Runtime.releaseObjectGroup', { objectGroup }));
  }
}

const readWishes = `function () {
  return JSON.stringify({ isFolder: this.webkitdirectory, multiple: this.multiple, accept: this.accept });
}`;
const cancel = `function () { this.dispatchEvent(new Event('cancel', { bubbles: true })); }`;
const makeSpare = `function () {
  return Object.assign(document.createElement('input'), { type: 'file', multiple: true });
}`;
const takeFolder = `function ({ files }, paths) {
  paths.forEach((value, at) => Object.defineProperty(files[at], 'webkitRelativePath', { value }));
  this.files = files;
  for (const name of ['input', 'change']) this.dispatchEvent(new Event(name, { bubbles: true }));
}`;

/** All files in the folder. Leaves out links, which may lead in a circle, and folders that can't be read. */
async function filesBelow(folder: string | null): Promise<string[]> {
  if (!folder) return [];
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = entries.map((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesBelow(path) : entry.isFile() ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}
