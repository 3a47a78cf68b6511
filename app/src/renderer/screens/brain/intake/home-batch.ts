// Files dropped on the library: each becomes a notebook, which the platform sorts into a folder.
import { button } from '../../../shared/element.ts';
import { errorText, h, stepPause } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Changes } from '../library/changes.ts';
import { isWorkedOn } from '../notebook/source-facts.ts';
import { t } from '../words.ts';
import { confirmBatch, progressRow, sendOneByOne, type Send } from './batch.ts';
import type { GivenFiles } from './dropped-files.ts';
import { withoutEnding } from './file-rules.ts';

const ASK_AGAIN_MS = 3000;
const LONGEST_WAIT_MS = 60 * 60_000;

export function homeBatches(brain: Brain, changes: Changes) {
  const { ctx, routes, library } = brain;
  const node = h('.brain-uploads');

  async function take(given: GivenFiles) {
    const files = await confirmBatch(ctx, given);
    if (!files.length) return;
    await sendOneByOne(brain, files, send);
    await library.reload();
  }

  const send: Send = async (file, upload) => {
    const row = progressRow(file.name);
    node.append(row.node);
    try {
      const title = withoutEnding(file.name);
      const id = await routes.createNotebook(title, library.folder, library.held.notebooks);
      await upload({
        notebook: id,
        checkDuplicate: false,
        onProgress: (share) => row.set(share * 0.6, t('uploading')),
      });
      row.set(0.7, t('processing'));
      const trouble = await whenWorkedOn(id);
      const filed = await routes.autoSort(id, library.folder).catch(() => undefined);
      if (trouble) row.fail(trouble);
      else row.set(1, filed?.folder ? t('filed_in', { folder: filed.folder }) : t('ready'));
      const notebook = { id: filed?.notebook || id, title: filed?.title || title };
      row.node.append(
        button('tiny-btn', t('open'), () => brain.openNotebook(notebook)),
        button('tiny-btn', t('move_to_folder'), () => changes.chooseFolderFor(notebook)),
      );
    } catch (failure) {
      row.fail(errorText(failure, t('upload_failed')));
    }
  };

  /** Waits until the platform has processed the notebook's sources. Returns what went wrong, or an empty text. */
  async function whenWorkedOn(notebook: string): Promise<string> {
    for (const begun = Date.now(); Date.now() < begun + LONGEST_WAIT_MS;) {
      const sources = await routes.readSources(notebook);
      const failed = sources.find(({ status }) => status === 'failed');
      if (sources.length && !sources.some(isWorkedOn)) return failed ? failed.error || t('doc_failed') : '';
      await stepPause(ASK_AGAIN_MS);
    }
    return t('still_processing');
  }

  return { node, take };
}
