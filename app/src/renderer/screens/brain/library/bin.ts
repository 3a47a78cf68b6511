// The bin: deleted notebooks and folders, to restore or to delete for good.
import { busyButton } from '../../../controls/busy-button.ts';
import { panelRow, panelRows } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { BinEntry } from '../routes/index.ts';
import { t } from '../words.ts';

export function openBin({ ctx, box, routes, library, attempt }: Brain) {
  const rows = panelRows(entryRow);
  const view = loadedView(ctx, {
    load: routes.readBin,
    failed: t('trash_failed'),
    paint: ({ items }) => (items.length ? rows(items) : h('p.empty', t('trash_empty'))),
  });

  const change = (act: () => Promise<unknown>) =>
    attempt(async () => {
      await act();
      await Promise.all([view.reload(), library.reload()]);
    });

  async function purge({ batch_id, name }: BinEntry) {
    const question = t('confirm_purge', { name: name || t('untitled') });
    if (await ctx.confirm(question, { ok: t('delete_forever'), danger: true }))
      await change(() => routes.purge(batch_id));
  }

  function entryRow(entry: BinEntry) {
    const { row, text, actions } = panelRow(iconEl(entry.isFolder ? 'folder' : 'file', 16));
    const { notebook_count: notebooks, folder_count: folders } = entry;
    text.append(
      h('.panel-row-title', h('bdi', { 'data-row-name': '' }, entry.name || t('untitled'))),
      h('.panel-row-line', t('trash_counts', { notebooks, folders })),
    );
    actions.append(
      busyButton('', t('restore'), () => change(() => routes.restore(entry.batch_id))),
      busyButton('danger', t('delete_forever'), () => purge(entry)),
    );
    return row;
  }

  ctx.sheet({ over: box, title: t('trash'), body: view.node });
}
