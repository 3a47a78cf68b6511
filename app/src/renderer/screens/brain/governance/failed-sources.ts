// The sources, of all notebooks, that the platform failed to process.
import { busyButton } from '../../../controls/busy-button.ts';
import { panelRow, panelRows } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { joined } from '../../../words/figures.ts';
import { h, loadedView } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { sourceName } from '../notebook/source-facts.ts';
import type { FailedSource } from '../routes/index.ts';
import { t } from '../words.ts';

export function openFailedSources({ ctx, box, routes, attempt }: Brain) {
  const rows = panelRows(sourceRow);
  const view = loadedView(ctx, {
    load: routes.listFailed,
    failed: t('failed_docs_failed'),
    paint: (sources: FailedSource[]) => (sources.length ? rows(sources) : h('p.empty', t('no_failed'))),
  });

  const restart = ({ notebook_id, id }: FailedSource) =>
    attempt(async () => {
      await routes.restartSource(notebook_id, id);
      await view.reload();
    });

  function sourceRow(source: FailedSource) {
    const { row, text, actions } = panelRow(iconEl('file', 16));
    text.append(
      h('.panel-row-title', h('bdi', { 'data-row-name': '' }, sourceName(source))),
      h('.panel-row-line', { dir: 'auto' }, joined(source.notebook_title, source.error)),
    );
    actions.append(busyButton('', t('request_retry'), () => restart(source)));
    return row;
  }

  ctx.sheet({ over: box, title: t('failed_docs'), body: view.node });
}
