import type { Speech } from '../../runtime/index.ts';
import { plainListFile } from '../../kit/list-file.ts';
import type { AudienceApi, ImportResult } from '../audience-api.ts';

export interface ContactImportForm {
  mode: 'file' | 'paste' | 'manual';
  file: File | null;
  raw: string;
  full_name: string;
  phone: string;
  email: string;
  /** The id of the list that the contacts are added to, in forms where the owner chooses it. */
  list: string;
}

export const emptyContactImport: ContactImportForm = {
  mode: 'file',
  file: null,
  raw: '',
  full_name: '',
  phone: '',
  email: '',
  list: '',
};

export const isContactImportReady = ({ mode, file, raw, phone, email }: ContactImportForm) =>
  mode === 'file' ? !!file : !!(mode === 'paste' ? raw : phone + email).trim();

type ImportApi = Pick<AudienceApi, 'importFile' | 'importText' | 'addContact'>;

export async function importContactsToList(
  api: ImportApi,
  list: string,
  { mode, file, raw, full_name, phone, email }: ContactImportForm,
): Promise<ImportResult> {
  if (mode === 'file' && file) return api.importFile(list, await plainListFile(file));
  if (mode === 'paste') return api.importText(list, raw);
  await api.addContact({ full_name, phone, email, list_ids: [list] });
  return { imported: 1, skipped: 0 };
}

/** Tells how many contacts were added. Throws if there were none, so that the owner checks the file. */
export function importMessage({ imported, skipped }: ImportResult, { say }: Pick<Speech, 'say'>): string {
  if (!imported) throw new Error(say('No contacts were added. Check the file or text and retry.'));
  const added = imported === 1 ? say('1 contact added.') : say('{0} contacts added.', [imported]);
  if (!skipped) return added;
  return `${added} ${skipped === 1 ? say('1 row skipped.') : say('{0} rows skipped.', [skipped])}`;
}
