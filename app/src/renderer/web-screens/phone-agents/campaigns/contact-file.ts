// Turns a file of contacts into what the platform takes: an Excel workbook into bytes, anything else into text.
import { listText } from '../../kit/list-file.ts';

export interface ChosenList {
  xlsx_base64?: string;
  csv?: string;
}

const LARGEST_FILE = 7 * 1024 * 1024;
/** A multiple of three, so that the encoded pieces can be joined. */
const BYTES_AT_ONCE = 3 * 10_922;

export const isTooLarge = ({ size }: Blob) => size > LARGEST_FILE;

export async function readContactFile(file: File): Promise<ChosenList> {
  if (/\.xlsx$/i.test(file.name)) return { xlsx_base64: await base64Of(file) };
  return { csv: await listText(file) };
}

/** Encodes a file in small steps, so that the window stays responsive. */
async function base64Of(file: Blob): Promise<string> {
  const pieces: string[] = [];
  for (let at = 0; at < file.size; at += BYTES_AT_ONCE) {
    const bytes = new Uint8Array(await file.slice(at, at + BYTES_AT_ONCE).arrayBuffer());
    pieces.push(btoa(String.fromCharCode(...bytes)));
  }
  return pieces.join('');
}
