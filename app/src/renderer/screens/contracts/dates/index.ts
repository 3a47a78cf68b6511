// The tabs about the whole workspace: dates and obligations, the team's open requests, and how long signers take.
import { rowsAnew } from '../../../shared/long-list.ts';
import { asText, searchInput } from '../../host/index.ts';
import { button, h, livePart, tabs } from '../../kits/making/index.ts';
import { plainDate } from '../dates.ts';
import { check, errNote, loading, muted, type View } from '../parts.ts';
import type { QueueItem, Tracked } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { lifecycleState, MILESTONES, wordIn } from '../code-names.ts';
import { readingOf } from '../reading.ts';
import { t } from '../words.ts';
import { selectTracked, type DateFilter } from './milestones.ts';

const FILTERS: Record<DateFilter, string> = {
  all: 'All',
  due: 'Needs attention',
  upcoming: 'Next 30 days',
};

function datesView(shell: Shell): View {
  const { api, state: screen } = shell;
  const { wid } = screen;
  let filter: DateFilter = 'all';
  const update = () => {
    bar.update();
    part.update();
  };
  const { state, read } = readingOf(
    shell,
    () => api.trackedContracts(wid),
    () => update(),
  );

  const choose = (next: DateFilter) => {
    filter = next;
    update();
  };
  const bar = livePart(
    '',
    () => [filter, state.answer],
    () =>
      tabs(
        (Object.keys(FILTERS) as DateFilter[]).map((key) => ({
          key,
          label: t(FILTERS[key]),
          badge: state.answer && selectTracked(state.answer, key).length,
        })),
        (key) => key !== filter && choose(key),
        filter,
      ).node,
  );

  const card = ({ id, title, state: term, milestones }: Tracked) =>
    h(
      '.ns-card.ns-stack',
      h('div', linkTo(shell, id, title), h('.ns-faint', lifecycleState(term))),
      h(
        'ul.ct-lines',
        milestones
          .toSorted((one, other) => one.date.localeCompare(other.date))
          .map(({ date, title: own, kind }) =>
            h(
              'li',
              h('span', `${plainDate(date)} · `, own ? h('bdi', own) : (wordIn(MILESTONES, kind) ?? kind)),
            ),
          ),
      ),
    );
  const cards = rowsAnew(() => h('.ns-stack'), card);
  const part = livePart(
    'ns-stack',
    () => [filter, state.answer, String(state.failure ?? '')],
    () => {
      const trouble = state.failure ? errNote(state.failure, read) : null;
      if (!state.answer) return trouble ?? loading();
      const shown = selectTracked(state.answer, filter);
      if (shown.length || trouble) return [trouble, cards(shown)];
      if (filter === 'all')
        return h(
          'p.empty',
          t('No contracts to show. Open a contract and configure its term or obligations.'),
        );
      return h(
        '.empty',
        h('strong', t('No dates match this filter.')),
        button(t('Show all'), () => choose('all'), { kind: 'plain' }),
      );
    },
  );
  void read();
  return {
    node: h(
      '.ns-stack',
      h(
        '.ns-row',
        h('h3.ns-grow', t('Dates and obligations')),
        button(t('Export to calendar'), () => shell.save(api.paths.calendar(wid), 'contracts.ics'), {
          kind: 'plain',
        }),
      ),
      muted(
        t('Track all contracts configured in this workspace. Dates follow the tracking terms you confirmed.'),
      ),
      bar.node,
      part.node,
    ),
  };
}

function linkTo(shell: Shell, id: string, title: string) {
  const made = button(h('span', { dir: 'auto' }, title), () => shell.openDetail(id));
  made.classList.add('ct-link');
  return made;
}

const TURNS: Record<string, string> = {
  waiting: 'Awaiting signature',
  waiting_order: 'Waiting for their turn',
  signed: 'Signed',
  closed: 'Closed',
};

function queueView(which: 'work-queue' | 'process-report'): (shell: Shell) => View {
  const isQueue = which === 'work-queue';
  return (shell) => {
    const { wid } = shell.state;
    let isNarrow = false;
    const { state, read } = readingOf(
      shell,
      () => shell.api.queue(wid, which),
      () => part.update(),
    );

    const search = searchInput(t('Search'));
    search.oninput = () => part.update();

    function shown(): QueueItem[] {
      const needle = search.value.toLocaleLowerCase();
      const items = (state.answer?.items ?? []).filter(
        ({ title, recipient, open_requests, state: turn }) =>
          `${title} ${recipient}`.toLocaleLowerCase().includes(needle) &&
          (!isNarrow || (isQueue ? open_requests > 0 : turn === 'waiting')),
      );
      return isQueue ? items : items.toSorted((one, other) => (other.hours ?? -1) - (one.hours ?? -1));
    }

    const row = (item: QueueItem) => {
      const made = button(
        [
          h(
            'span.meta',
            h('span.name', { dir: 'auto' }, item.title),
            !isQueue && h('span.sub', { dir: 'auto' }, item.recipient),
          ),
          isQueue
            ? [
                h('span', `${t('Open requests')}: ${item.open_requests}`),
                h('span', plainDate(item.follow_up) || t('No follow-up date')),
                h('span', h('bdi', item.assignee_name || t('Unassigned'))),
              ]
            : [
                h('span', t(TURNS[item.state] ?? 'Awaiting signature')),
                h('span', item.hours === null ? t('Unknown') : t('hours', { n: item.hours })),
              ],
        ],
        () => shell.openDetail(item.id),
      );
      made.classList.add('list-row', 'ct-queue-row');
      return made;
    };
    const rows = rowsAnew(() => h('div'), row);
    const part = livePart(
      '',
      () => [state.answer && shown(), asText(String(state.failure ?? '')), state.answer?.truncated],
      () => {
        const trouble = state.failure ? errNote(state.failure, read) : null;
        if (!state.answer) return trouble ?? loading();
        return [
          trouble,
          shown().length ? rows(shown(), search.value) : h('p.empty', t('No items to display')),
          state.answer?.truncated && muted(t('Only 200 items are shown')),
        ];
      },
    );
    void read();
    return {
      node: h(
        '.ns-stack',
        h(
          '.ns-row',
          h('h3.ns-grow', t(isQueue ? 'Work queue' : 'Processing times')),
          button(t('Refresh'), read, { kind: 'plain', icon: 'refresh' }),
        ),
        muted(
          t(
            isQueue
              ? 'Open requests, case owners and follow-up dates in one place.'
              : "Up to the latest 200 contracts. Waiting time starts at the recipient's turn, not contract creation. Missing information is shown as unknown.",
          ),
        ),
        h(
          '.ct-search',
          { 'data-passing': '' },
          search,
          check(false, t(isQueue ? 'Open requests only' : 'Waiting only'), (on) => {
            isNarrow = on;
            part.update();
          }),
        ),
        part.node,
      ),
    };
  };
}

export const datesViews = {
  lifecycle: datesView,
  work_queue: queueView('work-queue'),
  process_report: queueView('process-report'),
};
