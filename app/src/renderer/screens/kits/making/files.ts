// Choosing and saving files, and the clipboard.
import { toast } from '../../../controls/toast.ts';
import { chooseFiles, saveFile } from '../../../shared/page-files.ts';
import { errorText, fmtDate } from '../../host/index.ts';
import { serverDate } from '../../../shared/platform-time.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { t } from './words.ts';

/** Opens the system's file chooser, which only works from a click. Null or an empty list if nothing is picked. */
export function pickFiles(accept?: string, multiple?: false): Promise<File | null>;
export function pickFiles(accept: string, multiple: true): Promise<File[]>;
export async function pickFiles(accept = '', multiple = false) {
  const files = await chooseFiles({ accept, multiple });
  return multiple ? files : (files[0] ?? null);
}

/** Asks the owner where to save. Returns true only if the file was saved; a toast tells a failure. */
export async function download(blob: Blob, name: string): Promise<boolean> {
  try {
    const { saved } = await saveFile(name, blob);
    return saved;
  } catch (failure) {
    toast(errorText(failure), 'error');
    return false;
  }
}

/** Copies a text, and tells the owner in a toast whether that worked. */
export async function copyAndTell(text: string) {
  const isCopied = await copyText(text);
  toast(t(isCopied ? 'share_copied' : 'ck_copy_failed'), isCopied ? 'ok' : 'error');
}

/** A date from the platform in the window's language. Empty for an invalid date. */
export const when = (iso: string | null | undefined) =>
  Number.isNaN(serverDate(iso).getTime()) ? '' : fmtDate(iso);
