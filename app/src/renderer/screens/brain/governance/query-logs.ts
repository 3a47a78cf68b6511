// The questions asked of a notebook and their cost. The platform sends them only to administrators, so if any come, the
// owner is one.
import { formatNumber, joined } from '../../../words/figures.ts';
import { fill, fmtDate, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { costText } from '../notebook/source-facts.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import type { QueryLog } from '../routes/index.ts';
import { t } from '../words.ts';

export function queryLogs({ routes, administrator }: Brain, book: OpenNotebook, onKnown: () => void) {
  const logs: TabParts['logs'] = { list: [], read };
  async function read() {
    const list = await routes.readQueryLogs(book.id).catch(() => undefined);
    if (book.signal.aborted) return;
    logs.list = list ?? [];
    administrator.is = list !== undefined;
    onKnown();
  }
  void read();
  return logs;
}

export function queryLogList({ logs }: TabParts): TabView {
  const node = h('div');
  const show = () => fill(node, logs.list.length ? logs.list.map(logRow) : h('p.empty', t('no_logs')));
  return {
    node,
    /** Shows the known questions at once, then reads newer ones. */
    enter() {
      show();
      const { list } = logs;
      void logs.read().then(() => logs.list.length !== list.length && show());
    },
  };
}

function logRow(log: QueryLog) {
  const { tokens, subrequests } = log;
  return h(
    'details.brain-log-row',
    h(
      'summary',
      h('bdi', { class: log.hasFailed && 'write-why' }, log.question),
      h(
        '.ns-faint',
        joined(
          fmtDate(log.created_at),
          log.model,
          log.duration_ms > 0 && t('n_ms', { n: formatNumber(Math.round(log.duration_ms)) }),
          costText(log.cost_usd),
        ),
      ),
    ),
    h('p.muted', { dir: 'auto' }, log.answer),
    h(
      'p.ns-faint',
      { dir: 'ltr' },
      joined(
        log.strategy,
        log.model_provider,
        `in ${tokens.input} / out ${tokens.output} / emb ${tokens.embedding}`,
        log.cost_source,
      ),
    ),
    subrequests.length > 0 &&
      h(
        'p.ns-faint',
        { dir: 'ltr' },
        subrequests.map(({ name, model, cost_usd }) => `${name}: ${model} ${costText(cost_usd)}`).join(' | '),
      ),
  );
}
