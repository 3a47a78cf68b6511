// The sheet that imports files from the owner's Google Drive into a notebook.
import { newIn } from '../../../shared/unanswered.ts';
import { fill, h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { sheetLife } from '../sheet-life.ts';
import { t } from '../words.ts';
import { driveBrowser } from './browser.ts';
import { followImport } from './import-progress.ts';

export function openDrive(brain: Brain, book: OpenNotebook) {
  const { ctx, box, routes } = brain;
  const body = h('.ns-stack');
  const sheet = ctx.sheet({ over: box, class: 'wide brain-drive', title: t('google_drive'), body });
  const life = sheetLife(sheet);

  const view = loadedView(ctx, {
    load: routes.readDriveStatus,
    failed: t('drive_failed'),
    paint({ isAvailable, connected, needs_reconnect, max_import_files }) {
      if (!isAvailable) return h('p.empty', t('drive_unavailable'));
      if (!connected || needs_reconnect) return wayToConnections(needs_reconnect);
      return driveBrowser(brain, max_import_files, life, bring);
    },
  });

  function wayToConnections(isOld: boolean) {
    const open = () => {
      sheet.close();
      void ctx.window.openScreen('channels');
    };
    return h(
      '.empty',
      h('p', t(isOld ? 'drive_reconnect' : 'drive_connect')),
      h(
        'button.primary',
        { type: 'button', onclick: open },
        t('open_connections', { screen: t('page_channels') }),
      ),
    );
  }

  const bring = (ids: string[]) =>
    brain.attempt(async () => {
      const arrived = newIn(
        book.data.sources,
        () => routes.readSources(book.id),
        () => true,
      );
      const batch = await routes.importFiles(book.id, ids, arrived);
      void book.reload();
      if (!batch) return sheet.close();
      followImport(brain, batch, life, body, book.reload);
    });

  // show in the notebook what was imported so far
  void sheet.closed.then(book.reload);
  fill(body, view.node);
}
