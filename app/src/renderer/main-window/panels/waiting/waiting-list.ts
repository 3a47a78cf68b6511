// The list of everything that waits for the owner. Rows are kept by id, so that an update moves as few as possible.
import './waiting.css';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { steadyRows, type SteadyRows } from '../../../shared/steady-rows.ts';
import { rowsById, type LiveRow, type RowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { openPanel, untilPanelLeaves } from '../../ground/layout/index.ts';
import { localWaiting } from '../../ground/notices/index.ts';
import { requestGroupCard } from './access-card.ts';
import { groupRequests, isStale } from './access-groups.ts';
import { forgetUnaskedServices, resumeSignIns } from './access-steps.ts';
import { approvalItem, furtherItem, localItem, questionItem } from './waiting-items.ts';
import { type Item } from './waiting-row.ts';
import {
  dropSettled,
  forgetFurtherPages,
  isAllRead,
  onWaiting,
  readWhatWaits,
  tellWaiting,
  whatWaits,
} from './what-waits.ts';

/** How many rows are drawn at first: about as many as fit in the window. The other rows follow a frame later. */
const FIRST_ROWS = 10;

let showStaleRequests = false;

export function startWaitingList() {
  onWaiting(forgetUnaskedServices);
}

export async function openWaiting() {
  const list = openPanel('waiting_title').appendChild(el('div', 'waiting-list'));
  await framePainted();
  if (!list.isConnected) return;
  let most = FIRST_ROWS;
  const places = steadyRows(list, () => paintWaiting(list, parts, partsOfWhatWaits(most, places)));
  const parts = rowsById(list, buildRow, undefined, places);
  untilPanelLeaves(onWaiting(places.draw), forgetFurtherPages);
  dropSettled(whatWaits());
  refreshWaiting();
  await framePainted();
  most = Infinity;
  if (list.isConnected) places.draw();
}

/** Shows at once what is known, and reads again what waits for the owner. */
export function refreshWaiting() {
  void readWhatWaits();
  tellWaiting();
}

/** A row's data, and a function that builds it. The same id always has the same kind of row. */
interface Row {
  id: string;
  make(): Item<unknown>;
  shown: unknown;
}

const entry = <Shown>(id: string, make: () => Item<Shown>, shown: Shown): Row => ({ id, make, shown });

function buildRow({ make, shown }: Row): LiveRow<Row> {
  const item = make();
  item.paint(shown);
  return { row: item.element, update: (now) => item.paint(now.shown) };
}

function paintWaiting(list: HTMLElement, parts: RowsById<Row>, waiting: Row[]) {
  const focused = document.activeElement;
  const hadFocus = list.contains(focused);
  const heirs = hadFocus ? heirsOfFocus(list) : [];
  parts.show(waiting.length ? waiting : [noteInstead()]);
  // a removed row passes the focus to the next row as a whole; this moves it on to that row's first button
  const now = document.activeElement;
  const isLost = now === focused ? isHeld(now) : !list.contains(now) || now?.matches('.waiting-item');
  if (hadFocus && isLost) {
    const heir = heirs.find((row) => row.isConnected && !isHeld(row) && row.querySelector('button:enabled'));
    (heir?.querySelector<HTMLElement>('button:enabled') ?? $('workspace-title')).focus({
      preventScroll: true,
    });
  }
  void resumeSignIns();
}

/** True if the row is settled and only stays so that the rows below don't move. */
const isHeld = (node: Element | null) => !!node?.closest('[inert]');

/** The rows that may get the focus next: those after the focused one, then those before it, nearest first. */
function heirsOfFocus(list: HTMLElement): Element[] {
  const rows = [...list.querySelectorAll('.waiting-item, .waiting-stale')];
  const at = rows.findIndex((row) => row.contains(document.activeElement));
  return [...rows.slice(at + 1), ...rows.slice(0, at).reverse()];
}

function partsOfWhatWaits(most: number, places: SteadyRows): Row[] {
  const { approvals, further, questions, requests } = whatWaits();
  const fresh = requests.filter((request) => !isStale(request));
  const groups = groupRequests(showStaleRequests ? requests : fresh);
  const parts: Row[] = [];
  let room = most;
  function add(heading: WordKey | '', rows: Row[]) {
    if (room > 0)
      parts.push(entry(`section:${heading}`, () => sectionItem(heading, places), rows.slice(0, room)));
    room -= rows.length;
  }

  if (localWaiting().count) add('', [entry('local', localItem, localWaiting())]);
  if (approvals.length)
    add('waiting_approvals', [
      ...approvals.map((one) => entry(`approval:${one.id}`, approvalItem, one)),
      ...(further ? [entry('further', () => furtherItem(places.forget), further)] : []),
    ]);
  if (questions.length)
    add(
      'inbox_questions',
      questions.map((one) => entry(`question:${one.id}`, questionItem, one)),
    );
  if (requests.length)
    add(
      'inbox_requests',
      groups.map(([service, group]) => entry(`access:${service}`, () => requestGroupCard(service), group)),
    );
  if (room > 0 && fresh.length < requests.length)
    parts.push(entry('stale', () => staleSwitch(places), requests.length - fresh.length));
  return parts;
}

function sectionItem(heading: WordKey | '', places: SteadyRows): Item<Row[]> {
  const element = heading ? panelSection(() => t(heading)) : el('section', 'panel-section');
  const list = element.appendChild(el('ul', 'panel-rows'));
  return { element, paint: rowsById(list, buildRow, undefined, places).show };
}

function noteInstead(): Row {
  const { failure } = whatWaits();
  if (failure) return entry('failed', () => still(failedNote(failure, refreshWaiting)), undefined);
  if (!isAllRead()) return entry('loading', () => still(loadingNote('waiting_title')), undefined);
  return entry('clear', () => still(clearNote()), undefined);
}

const still = (element: HTMLElement): Item<undefined> => ({ element, paint() {} });

function clearNote() {
  const note = el('div', 'empty waiting-clear');
  note.role = 'status';
  note.append(
    iconEl('check', 22),
    el('strong', '', () => t('waiting_empty')),
    el('span', '', () => t('waiting_empty_sub')),
  );
  return note;
}

function staleSwitch(places: SteadyRows): Item<number> {
  const element = el('div', 'waiting-stale');
  const control = element.appendChild(
    button('ghost tiny-btn', undefined, () => {
      showStaleRequests = !showStaleRequests;
      places.forget();
      tellWaiting();
    }),
  );
  const draw = whenDifferent();
  return {
    element,
    paint: (n) =>
      draw([n, showStaleRequests], () =>
        localize(control, () => (showStaleRequests ? t('req_hide_old') : tf('req_show_old', { n }))),
      ),
  };
}
