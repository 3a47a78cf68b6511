// The list of all that waits. Its items are kept by id while it is open: an update moves nothing that it needn't.
import './waiting.css';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { openPanel, untilPanelLeaves } from '../../ground/layout/index.ts';
import { localWaiting } from '../../ground/notices/index.ts';
import { requestGroupCard } from './access-card.ts';
import { groupRequests, isStale } from './access-groups.ts';
import { forgetUnaskedServices, resumeSignIns } from './access-steps.ts';
import { approvalItem, localItem, questionItem } from './waiting-items.ts';
import { whenDifferent, type Item } from './waiting-row.ts';
import { dropSettled, isAllRead, onWaiting, readWhatWaits, tellWaiting, whatWaits } from './what-waits.ts';

/** About what fills the window. The rest of a long list follows a frame later. */
const FIRST_ROWS = 10;

let showStaleRequests = false;

export function startWaitingList() {
  onWaiting(forgetUnaskedServices);
}

export async function openWaiting() {
  const list = openPanel('waiting_title').appendChild(el('div', 'waiting-list'));
  await framePainted();
  if (!list.isConnected) return;
  const items = keptItems();
  let most = FIRST_ROWS;
  const paint = () => paintWaiting(list, items, most);
  untilPanelLeaves(onWaiting(paint));
  dropSettled(whatWaits());
  refreshWaiting();
  await framePainted();
  most = Infinity;
  if (list.isConnected) paint();
}

/** What is known is shown at once. */
export function refreshWaiting() {
  void readWhatWaits();
  tellWaiting();
}

/** Built or painted only when it is called. */
type Row = () => HTMLElement;

/** Items by key. One that is not asked for between two sweeps is forgotten. */
function keptItems() {
  let before = new Map<string, Item<never>>();
  let now = new Map<string, Item<never>>();
  return {
    show<Shown>(key: string, make: () => Item<Shown>, shown: Shown): Row {
      return () => {
        const item = (now.get(key) ?? before.get(key) ?? make()) as Item<Shown>;
        if (!before.has(key)) item.element.dataset.key = key;
        now.set(key, item);
        item.paint(shown);
        return item.element;
      };
    },
    sweep() {
      [before, now] = [now, new Map()];
    },
  };
}
type KeptItems = ReturnType<typeof keptItems>;

function paintWaiting(list: HTMLElement, items: KeptItems, most: number) {
  const hadFocus = list.contains(document.activeElement);
  const heirs = hadFocus ? heirsOfFocus(list) : [];
  const parts = partsOfWhatWaits(items, most);
  const shown = (parts.length ? parts : [noteInstead(items)]).map((part) => part());
  replaceRows(list, shown, 'key');
  items.sweep();
  if (hadFocus && !list.contains(document.activeElement)) {
    const heir = heirs.find((row) => row.isConnected && row.querySelector('button:enabled'));
    (heir?.querySelector<HTMLElement>('button:enabled') ?? $('workspace-title')).focus({
      preventScroll: true,
    });
  }
  void resumeSignIns();
}

/** The rows after the focused one, then those before it, the nearest first. */
function heirsOfFocus(list: HTMLElement): Element[] {
  const rows = [...list.querySelectorAll('.waiting-item, .waiting-stale')];
  const at = rows.findIndex((row) => row.contains(document.activeElement));
  return [...rows.slice(at + 1), ...rows.slice(0, at).reverse()];
}

function partsOfWhatWaits({ show }: KeptItems, most: number): Row[] {
  const { approvals, questions, requests } = whatWaits();
  const fresh = requests.filter((request) => !isStale(request));
  const groups = groupRequests(showStaleRequests ? requests : fresh);
  const parts: Row[] = [];
  let room = most;
  function add(heading: WordKey | '', rows: Row[]) {
    if (room > 0) parts.push(show(`section:${heading}`, () => sectionItem(heading), rows.slice(0, room)));
    room -= rows.length;
  }

  if (localWaiting().count) add('', [show('local', localItem, localWaiting())]);
  if (approvals.length)
    add(
      'waiting_approvals',
      approvals.map((one) => show(`approval:${one.id}`, approvalItem, one)),
    );
  if (questions.length)
    add(
      'inbox_questions',
      questions.map((one) => show(`question:${one.id}`, questionItem, one)),
    );
  if (requests.length)
    add(
      'inbox_requests',
      groups.map(([service, group]) => show(`access:${service}`, () => requestGroupCard(service), group)),
    );
  if (room > 0 && fresh.length < requests.length)
    parts.push(show('stale', staleSwitch, requests.length - fresh.length));
  return parts;
}

function sectionItem(heading: WordKey | ''): Item<Row[]> {
  const element = heading ? panelSection(() => t(heading)) : el('section', 'panel-section');
  const list = element.appendChild(el('ul', 'panel-rows'));
  return { element, paint: (rows) => replaceRows(list, [...new Set(rows.map((row) => row()))], 'key') };
}

function noteInstead({ show }: KeptItems): Row {
  const { failure } = whatWaits();
  if (failure) return show('failed', () => still(failedNote(failure, refreshWaiting)), undefined);
  if (!isAllRead()) return show('loading', () => still(loadingNote('waiting_title')), undefined);
  return show('clear', () => still(clearNote()), undefined);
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

function staleSwitch(): Item<number> {
  const element = el('div', 'waiting-stale');
  const control = element.appendChild(
    button('ghost tiny-btn', undefined, () => {
      showStaleRequests = !showStaleRequests;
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
