import { csvFile } from '../../../shared/csv.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { badge, fill, h, repaint } from '../../host/index.ts';
import { button, download, when } from '../../kits/making/index.ts';
import { statusWord } from '../model/event-words.ts';
import { cardName, shownCards, wantsAttention, type WorkCard } from '../model/work-cards.ts';
import { finder } from '../parts.ts';
import { t } from '../words.ts';
import type { LibraryWindow, TabView } from './tab.ts';

const FILTERS = {
  attention: wantsAttention,
  running: ({ status }: WorkCard) => ['running', 'queued', 'pending'].includes(status),
  done: ({ status }: WorkCard) => status === 'completed',
  all: () => true,
};
type Filter = keyof typeof FILTERS;

function latestOfRuns(cards: WorkCard[]): WorkCard[] {
  const runs = new Map<string, WorkCard>();
  for (const card of cards) {
    const key = card.runId || card.id;
    const held = runs.get(key);
    if (!held || serverMs(card.updatedAt) >= serverMs(held.updatedAt)) runs.set(key, card);
  }
  return [...runs.values()];
}

/** The latest state of each run of the open conversation. The list can be saved as a table. */
export function executionTab({ conversation, useText }: LibraryWindow): TabView {
  const runs = latestOfRuns(shownCards(conversation.state.cards));
  let query = '';
  let filter: Filter = 'attention';
  const words: Record<Filter, string> = {
    attention: t('cr_wr_ex_attention'),
    running: t('w:agentProgress.status.running'),
    done: t('cr_wr_as_completed'),
    all: t('cr_wr_all'),
  };
  const choice = choiceButtons<Filter>(
    { class: 'segmented', name: () => t('cr_wr_ex_title') },
    ['attention', 'running', 'done', 'all'],
    (one) => button(words[one], () => choose(one), { kind: 'plain' }),
  );
  const save = button(t('cr_wr_ex_csv'), saveRuns, { kind: 'plain' });
  const none = h('p.ns-faint', { role: 'status' });
  const list = h('ul.wr-rows', { tabIndex: -1 });

  function shown() {
    const isFound = finder(query);
    return runs.filter((card) => FILTERS[filter](card) && isFound(`${cardName(card)} ${card.runId}`));
  }

  function choose(next: Filter) {
    filter = next;
    paint();
  }

  function saveRuns() {
    const rows = shown().map((card) => [cardName(card), card.status, card.runId, card.updatedAt]);
    return download(
      csvFile([['title', 'status', 'run_id', 'updated_at'], ...rows]),
      'workroom-execution.csv',
    );
  }

  function paint() {
    choice.mark(filter);
    const found = shown();
    save.disabled = !found.length;
    fill(none, !found.length && t('cr_wr_ex_none'));
    repaint(list, () => found.map(row));
  }

  function row(card: WorkCard) {
    const { status, runId, updatedAt } = card;
    const title = cardName(card);
    const run = runId || t('cr_wr_st_unknown');
    const refine = () => useText(`${t('cr_wr_ex_refine_text')}${title}\n${t('cr_wr_ex_run_id')}: ${run}`);
    return h(
      'li.ns-stack',
      h(
        '.ns-row',
        h('b.ns-grow', { dir: 'auto', 'data-row-name': '' }, title || t('cr_wr_ex_task')),
        badge(statusWord(status)),
      ),
      h(
        'dl.wr-facts',
        h('dt', t('cr_wr_ex_run_id')),
        h('dd', { dir: 'ltr' }, run),
        h('dt', t('cr_wr_last_update')),
        h('dd', when(updatedAt) || t('cr_wr_st_unknown')),
      ),
      h('.ns-row', button(t('cr_wr_ex_refine'), refine, { kind: 'plain', small: true })),
    );
  }

  return {
    node: h('.ns-stack', h('.ns-row', choice.node, h('span.ns-grow'), save), none, list),
    search(wanted) {
      query = wanted;
      paint();
    },
  };
}
