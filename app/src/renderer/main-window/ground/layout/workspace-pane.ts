// The frame of every panel. A panel takes the place of the chat, beside the list of agents.
//
// A panel is a module that is loaded late and calls `openPanel`. The `index.ts` of its folder offers it with
// `offerPanel`; `panels/goals/` is an example. `lateWithWords` also loads the translated texts that only this panel
// needs, and `openWithRoster` is for a panel that needs the list of agents. A panel reads with `panelRead`, keeps its
// rows with `panelList`, makes a change with `oneWrite`, and is built of `controls/panel-parts.ts`, `panel-card.ts` and
// `panel-form.ts`.
import { onOutdated } from '../../../shared/outdated.ts';
import { reportLateFailure } from '../../../controls/late-failures.ts';
import { commandOf, type DestinationId } from '../../../commands.ts';
import { $, el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { onPlace, stillHere } from '../place/index.ts';
import { destinations } from './destinations.ts';
import { giveMainArea, hasMainArea } from './main-area.ts';
import { returnFocus } from './return-focus.ts';
import { scrollFromTitle } from './scroll-from-title.ts';

/** How to load each panel again, by the key of its title. A feature adds its own panels when it starts. */
export const VIEW_REFRESH: Partial<Record<WordKey, () => unknown>> = {};

const left = listeners();
const changed = listeners<WordKey | ''>();
let view: WordKey | '' = '';
let refreshInPlace: (() => unknown) | undefined;
let cameFrom: Element | null = null;

/** The key of the panel on screen; empty while there is none. */
export const currentView = () => view;

/** Adds a listener, called before any panel opens and when it closes, so that the panel shown before stops its work. */
export const onPanelLeave = left.add;

/** Calls each of `stops` once, when the panel that has just opened closes. */
export function untilPanelLeaves(...stops: (() => void)[]) {
  const stopListening = left.add(() => {
    stopListening();
    for (const stop of stops) stop();
  });
}

/**
 * Call this when work begins in the open panel. If the work fails after the owner has left the panel, the returned
 * function shows the failure at the bottom of the window. Before that, the panel has to show the failure itself.
 */
export function tellingAfterLeave(): (failure: unknown) => void {
  const panel = view;
  return (failure) => {
    if (panel && panel !== view) reportLateFailure(t(panel), friendlyError(failure), failure);
  };
}

/** Adds a listener, called with the title's key when a panel has opened, and with an empty text when it has closed. */
export const onPanel = changed.add;

/** Opens a panel. Returns a new element for its content: a late answer for an earlier panel can't change this one. */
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
  giveMainArea('panel', leave);
  if (view !== before || hadFocus) title.focus();
  changed.tell(titleKey);
  return body;
}

export function closeWorkspace() {
  if (hasMainArea(leave)) giveMainArea('chat');
}

export function refreshPanel() {
  if (view) void (refreshInPlace ?? VIEW_REFRESH[view])?.();
}

/** Call this in a new panel: its refresh button then only reads the data again, so that forms keep their text. */
export function refreshWith(read: () => unknown) {
  const here = stillHere('agent');
  refreshInPlace = () => (here() ? read() : view && VIEW_REFRESH[view]?.());
  $('workspace-body').dataset.readsAgain = '';
  untilPanelLeaves(() => (refreshInPlace = undefined));
}

/** From now on, menu, palette, links and the refresh button can open the panel. `key` is the key of its title. */
export function offerPanel(id: DestinationId, open: () => unknown, key = commandOf(id).label) {
  VIEW_REFRESH[key] = open;
  destinations.offer(id, open);
}

export function startWorkspace() {
  $('btn-workspace-back').onclick = closeWorkspace;
  $('btn-workspace-refresh').onclick = refreshPanel;
  scrollFromTitle($('workspace-title'));
  // only a panel that has called `refreshWith` reads its data again; rebuilding any other would lose typed text
  onOutdated(() => void refreshInPlace?.());
  // the panel belongs to the business that was left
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
