// Files on their way into a page and out of it.
import type { ScreenUploadFile } from '../../shared/records/screen.ts';
import { el } from './element.ts';
import { qv2 } from './qv2.ts';

/** Opens the system's chooser; call it from a click. Empty when the owner cancels. `accept` as in "image/*,.pdf". */
export function chooseFiles({ accept = '', multiple = false } = {}): Promise<File[]> {
  const chooser = Object.assign(el('input'), { type: 'file', accept, multiple });
  return new Promise((resolve) => {
    chooser.onchange = chooser.oncancel = () => resolve([...(chooser.files ?? [])]);
    chooser.click();
  });
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer());

/** Picked, dropped or pasted files as an upload takes them. Fails when one of them can't be read. */
export function filesOf(list: Iterable<File>, field = 'file'): Promise<ScreenUploadFile[]> {
  return Promise.all(
    [...list].map(async (file) => ({ field, name: file.name, type: file.type, data: await bytesOf(file) })),
  );
}

/** Asks the owner where, and says whether it was saved or the owner cancelled. A link with `download` does nothing here. */
export async function saveFile(name: string, content: Blob | Uint8Array | string) {
  const bytes = content instanceof Uint8Array ? content : await bytesOf(new Blob([content]));
  return qv2.screen.saveBytes(name, bytes);
}
