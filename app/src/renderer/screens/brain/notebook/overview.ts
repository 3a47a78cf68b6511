// The platform's summary of the notebook, and how many of its sources are ready, in work or failed.
import { busyButton } from '../../../controls/busy-button.ts';
import { mdView } from '../../../shared/screen-markdown/md.ts';
import { badge, fill, fmtDate, h, waitingNote } from '../../host/index.ts';
import { t } from '../words.ts';
import { addSources } from './add-sources.ts';
import { costText, isReady, isWorkedOn } from './source-facts.ts';
import type { TabParts, TabView } from './tab-view.ts';

export function overviewPanel({ brain, book }: TabParts): TabView {
  const badges = h('.ns-row.brain-badges');
  const busy = waitingNote(t('overview_generating'));
  const trouble = h('p.write-why', { role: 'alert' });
  const empty = h('p.empty');
  const text = mdView();
  const adding = addSources(brain, book);
  const refresh = busyButton('ghost tiny-btn', t('refresh'), book.reload);

  function update() {
    const { sources, overview } = book.data;
    const count = (fits: (source: (typeof sources)[number]) => boolean) => sources.filter(fits).length;
    const ready = overview?.ready_count ?? count(isReady);
    const working = overview?.processing_count ?? count(isWorkedOn);
    const failed = overview?.failed_count ?? count(({ status }) => status === 'failed');
    fill(
      badges,
      badge(t('n_sources', { n: sources.length })),
      badge(t('n_ready', { n: ready }), 'ok'),
      working > 0 && badge(t('n_processing', { n: working }), 'warn'),
      failed > 0 && badge(t('n_failed', { n: failed }), 'bad'),
      overview?.updated_at && h('span.ns-faint', t('updated', { when: fmtDate(overview.updated_at) })),
      brain.administrator.is && overview?.cost_usd ? h('span.ns-faint', costText(overview.cost_usd)) : null,
      refresh,
    );
    busy.hidden = !overview?.isGenerating;
    trouble.textContent = overview?.error ?? '';
    trouble.hidden = !overview?.error;
    text.show(overview?.text ?? '');
    text.node.hidden = !overview?.text;
    empty.hidden = !!overview?.text || !busy.hidden;
    empty.textContent = t(sources.length ? 'overview_none' : 'overview_add_sources');
    adding.node.hidden = sources.length > 0 && !adding.isInUse();
  }

  update();
  return {
    node: h('.ns-stack', badges, busy, trouble, text.node, empty, adding.node),
    update,
    enter: adding.enter,
  };
}
