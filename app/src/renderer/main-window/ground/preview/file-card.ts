// The card for a file that the app can't draw.
import { fileEnding } from '../../../../shared/document-blocks.ts';
import { opensWithItsProgram } from '../../../../shared/openable-files.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { fileNameOf } from '../../../shared/file-name.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../businesses/index.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { showPassingNotice } from '../layout/index.ts';

/** The card of a file. `whyNot` says why the app can't draw the file. A tile (`small`) shows no reason or button. */
export function fileCard(url: string, title: string, small: boolean, whyNot?: WordKey): HTMLElement {
  const inAddress = fileNameOf(url);
  const name = title || inAddress;
  const label = el('b', '', name);
  label.dir = 'auto';
  const card = el('div', 'doc-file');
  card.append(el('span', 'doc-ext', fileEnding(url, name).toUpperCase()), label);
  if (small) return card;
  if (whyNot) card.append(el('p', 'muted', () => t(whyNot)));

  // a page chooses what it downloads, so a file is opened only if its saved name has a harmless ending
  const opens = opensWithItsProgram(inAddress.includes('.') ? inAddress : name);
  card.append(
    busyButton(
      'primary',
      () => t(opens ? 'open' : 'show_in_folder'),
      () => openFile(url, name),
    ),
  );
  return card;
}

/** Saves the file to the downloads and opens it, or only its folder if it could be a program. True if it was saved. */
export async function openFile(url: string, title = ''): Promise<boolean> {
  const saved = await qv2OfOpenBusiness()
    .downloadArtifact({ url, title, save_as: false })
    .catch(() => undefined);
  if (!saved?.ok) {
    sayOfFile('preview_file_not_saved', title || url);
    return false;
  }
  const opened = await qv2.openArtifact(saved.saved_path).catch(() => undefined);
  if (!opened?.ok) sayOfFile('preview_file_not_opened', title || url);
  return true;
}

export function sayOfFile(word: WordKey, name: string) {
  showPassingNotice('file', { title: () => t(word), body: name, tone: 'bad', compact: true });
}
