// Parts shared by the map, the lists and the details. Rows are kept by id, and redrawn only when they differ.
import { fill, h, type Child } from '../../../shared/h.ts';
import { grownList } from '../../../shared/long-list.ts';
import { serverMs, type PlatformTime } from '../../../shared/platform-time.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fmtDate } from '../../../words/relative-time.ts';
import type { NodeState, WorkRow } from './agent-work.ts';
import type { OverviewModel, OverviewNode } from './overview-model.ts';
import { t } from './words.ts';

export const stateWord = (state: NodeState) =>
  t(state === 'completed' ? 'overview_done' : `overview_${state}`);

export const stateMark = (state: NodeState) =>
  h('span.overview-state', { dataset: { state } }, () => stateWord(state));

export const timeText = (time: PlatformTime) =>
  serverMs(time) ? fmtDate(time, { dateStyle: 'short', timeStyle: 'short' }) : '—';

export const shownName = (name: string | undefined) => name || t('overview_temporary');

/** A line of a list. A click selects the agent `leadsTo`. */
interface Line {
  id: string;
  leadsTo: string;
  title: string;
  /** The agent's name, or the names of sender and receiver. */
  names: (string | undefined)[];
  detail?: string;
  state?: NodeState;
  at: string;
}

export const workLine = (
  { byId }: OverviewModel,
  { id, agentId, title, detail, state, at }: WorkRow,
): Line => ({
  id,
  leadsTo: agentId,
  title,
  names: [byId.get(agentId)?.name],
  detail,
  state,
  at,
});

/** The line with the state of an agent whose work isn't in the feed: the platform sends only a part of all work. */
export const stateLine = ({ id, name, lastError, state, lastAt }: OverviewNode): Line => ({
  id,
  leadsTo: id,
  title: lastError || name,
  names: lastError ? [name] : [],
  state,
  at: lastAt,
});

interface ListWords {
  /** The title for a line without a title of its own. */
  untitled: () => string;
  empty: () => string;
}

export function lineList(select: (id: string) => void, { untitled, empty }: ListWords) {
  const list = h('ul.overview-lines');
  const none = h('p.overview-none', empty);
  const node = h('div', { tabIndex: -1 }, none, list);

  function build(line: Line) {
    const button = h('button.list-row', { type: 'button', onclick: () => select(line.leadsTo) });
    const draw = whenDifferent();
    const update = (latest: Line) => draw((line = latest), () => fill(button, lineParts(line, untitled)));
    update(line);
    return { row: h('li', { tabIndex: -1 }, button), update };
  }
  const rows = grownList(list, rowsById(list, build, node).show);
  return {
    node,
    show(lines: Line[], isEmpty = !lines.length) {
      rows.show(lines);
      show(none, isEmpty);
    },
  };
}

function lineParts({ title, names, detail, state, at }: Line, untitled: () => string): Child {
  const who = names.map((name, index) => [
    index > 0 && h('span.overview-arrow', ' → '),
    h('bdi', () => shownName(name)),
  ]);
  return [
    h(
      'span.overview-line-text',
      h('span.overview-line-title', { dir: 'auto' }, title || untitled),
      who.length > 0 && h('span.muted', who),
      detail ? h('span.muted', { dir: 'auto' }, detail) : null,
    ),
    h(
      'span.overview-line-end',
      state && stateMark(state),
      h('time', () => timeText(at)),
    ),
  ];
}

/** Shows or hides an element. Does nothing to one that already is shown or hidden as wanted. */
export const show = (node: HTMLElement, isShown: boolean) => void node.toggleAttribute('hidden', !isShown);
