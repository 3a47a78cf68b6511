// Files of the owner's Google Drive on their way into a notebook.
import { loadingNote } from '../../../controls/load-notes.ts';
import { fill, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Book } from '../notebook/book.ts';
import { sheetLife } from '../sheet-life.ts';
import { t } from '../words.ts';
import { driveBrowser } from './browser.ts';
import { followImport } from './import-progress.ts';

export function openDrive(brain: Brain, book: Book) {
  const { ctx, box, routes } = brain;
  const body = h('.ns-stack', loadingNote());
  const sheet = ctx.sheet({ over: box, class: 'wide brain-drive', title: t('google_drive'), body });
  const life = sheetLife(sheet);

  async function start() {
    try {
      const status = await routes.readDriveStatus();
      if (life.signal.aborted) return;
      if (!status.isAvailable) return fill(body, h('p.empty', t('drive_unavailable')));
      if (!status.connected || status.needs_reconnect)
        return fill(body, wayToConnections(status.needs_reconnect));
      fill(body, driveBrowser(brain, status.max_import_files, life, bring));
    } catch (failure) {
      const retry = () => (fill(body, loadingNote()), start());
      fill(
        body,
        h(
          '.fail-note',
          h('p.empty', { role: 'alert' }, ctx.errorText(failure, t('drive_failed'))),
          h('button.ghost', { type: 'button', onclick: retry }, t('request_retry')),
        ),
      );
    }
    return undefined;
  }

  function wayToConnections(isOld: boolean) {
    const open = () => {
      sheet.close();
      void ctx.window.openScreen('channels');
    };
    return h(
      '.empty',
      h('p', t(isOld ? 'drive_reconnect' : 'drive_connect')),
      ctx.window.hasScreen('channels') &&
        h('button.primary', { type: 'button', onclick: open }, t('open_connections')),
    );
  }

  const bring = (ids: string[]) =>
    brain.attempt(async () => {
      const batch = await routes.importFiles(book.id, ids);
      void book.reload();
      if (!batch) return sheet.close();
      followImport(brain, batch, life, body, book.reload);
    });

  // what has arrived by then shows in the notebook
  void sheet.closed.then(book.reload);
  void start();
}
