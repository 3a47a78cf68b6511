// Functions to choose, read and save files.
import type { ScreenUploadFile } from '../../shared/records/screen.ts';
import { el } from './element.ts';
import { qv2 } from './qv2.ts';

/** Opens the system's file dialog; only works in a click. Empty if cancelled. `accept` is like "image/*,.pdf". */
export function chooseFiles({ accept = '', multiple = false } = {}): Promise<File[]> {
  const chooser = Object.assign(el('input'), { type: 'file', accept, multiple });
  return new Promise((resolve) => {
    chooser.onchange = chooser.oncancel = () => resolve([...(chooser.files ?? [])]);
    chooser.click();
  });
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer());

/** Converts chosen, dropped or pasted files for an upload. Throws if one can't be read. */
export function filesOf(list: Iterable<File>, field = 'file'): Promise<ScreenUploadFile[]> {
  return Promise.all(
    [...list].map(async (file) => ({ field, name: file.name, type: file.type, data: await bytesOf(file) })),
  );
}

/** Asks the owner where to save the file, in place of a `download` link. `saved` is false if the owner cancels. */
export async function saveFile(name: string, content: Blob | Uint8Array | string) {
  const bytes = content instanceof Uint8Array ? content : await bytesOf(new Blob([content]));
  return qv2.screen.saveBytes(name, bytes);
}

/** Reads a file as a data address, which can be shown and sent as text. Rejects if the file can't be read. */
export const readDataUrl = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error('unreadable'));
    reader.readAsDataURL(file);
  });
