// The frame of every panel: a place to stay in beside the agent list, instead of the chat.
//
// A panel is a late module that calls `openPanel`, offered by `offerPanel` in its folder's `index.ts`; `panels/goals/`
// is an example. `lateWithWords` is for one with words of its own, `openWithTeam` for one that needs the list of
// agents. It reads by `panelRead`, keeps its rows by `panelList`, makes a change by `oneWrite`, and is built of
// `controls/panel-parts.ts`, `panel-card.ts` and `panel-form.ts`.
import { onOutdated } from '../../../shared/outdated.ts';
import { tellUnfinished } from '../../../controls/unfinished.ts';
import { commandOf, type DestinationId } from '../../../commands.ts';
import { $, el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { onPlace, stillHere } from '../place/index.ts';
import { destinations } from './destinations.ts';
import { giveMainArea, mainArea, onMainArea } from './main-area.ts';
import { returnFocus } from './return-focus.ts';

/** How each panel is loaded again, by its key. A feature adds its own when it starts. */
export const VIEW_REFRESH: Partial<Record<WordKey, () => unknown>> = {};

const left = listeners();
const changed = listeners<WordKey | ''>();
let view: WordKey | '' = '';
let refreshInPlace: (() => unknown) | undefined;
let cameFrom: Element | null = null;

/** The key of the panel on screen; empty while there is none. */
export const currentView = () => view;

/** Before every opening, also of the same panel, and at every closing: a panel stops what it keeps running. */
export const onPanelLeave = left.add;

/** For a panel that has just opened: each of `stops` runs once, when it leaves. */
export function untilPanelLeaves(...stops: (() => void)[]) {
  const stopListening = left.add(() => {
    stopListening();
    for (const stop of stops) stop();
  });
}

/**
 * For what begins in the panel on screen and keeps its failure for the next look there. The answer also tells it at the
 * foot of the window if the owner has left by then.
 */
export function tellingAfterLeave(): (failure: unknown) => void {
  const panel = view;
  return (failure) => {
    if (panel && panel !== view) tellUnfinished(t(panel), friendlyError(failure));
  };
}

/** With the key of the title on screen, empty when the panel has closed. */
export const onPanel = changed.add;

/** Answers a new body. An answer that comes late paints into the old one, which nobody sees. */
export function openPanel(titleKey: WordKey, options: { view?: WordKey; sub?: string } = {}): HTMLElement {
  const before = view;
  const hadFocus = $('workspace-body').contains(document.activeElement);
  left.tell();
  if (!before) cameFrom = document.activeElement;
  view = options.view ?? titleKey;
  const title = localize($('workspace-title'), () => t(titleKey));
  $('workspace-sub').textContent = options.sub ?? '';
  $('btn-workspace-refresh').classList.toggle('hidden', !VIEW_REFRESH[view]);
  const body = emptyBody();
  giveMainArea('panel');
  if (view !== before || hadFocus) title.focus();
  changed.tell(titleKey);
  return body;
}

export function closeWorkspace() {
  if (mainArea() === 'panel') giveMainArea('chat');
}

export function refreshPanel() {
  if (view) void (refreshInPlace ?? VIEW_REFRESH[view])?.();
}

/** For a panel that has just opened: the refresh button only reads again, so that forms keep what is typed. */
export function refreshWith(read: () => unknown) {
  const here = stillHere('agent');
  refreshInPlace = () => (here() ? read() : view && VIEW_REFRESH[view]?.());
  $('workspace-body').dataset.readsAgain = '';
  untilPanelLeaves(() => (refreshInPlace = undefined));
}

/** Menu, palette, links and the refresh button lead to the panel from now on. `key` is the name of its view. */
export function offerPanel(id: DestinationId, open: () => unknown, key = commandOf(id).label) {
  VIEW_REFRESH[key] = open;
  destinations.offer(id, open);
}

export function startWorkspace() {
  $('btn-workspace-back').onclick = closeWorkspace;
  $('btn-workspace-refresh').onclick = refreshPanel;
  // the list shows what a change without an answer has done; a panel that is built anew would lose what is typed
  onOutdated(() => void refreshInPlace?.());
  onMainArea(() => view && mainArea() !== 'panel' && leave());
  // nothing of the business that was left stays in sight
  onPlace('business', closeWorkspace);
}

function leave() {
  left.tell();
  view = '';
  emptyBody();
  changed.tell('');
  returnFocus($('workspace'), cameFrom);
}

function emptyBody() {
  const body = el('div', 'workspace-body');
  $('workspace-body').replaceWith(body);
  body.id = 'workspace-body';
  return body;
}
