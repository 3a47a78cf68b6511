// The views of one team: cards, map, and what else joins them. One is shown at a time.
import { listeners } from '../../shared/listeners.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { QS } from '../page/environment.ts';
import type { Anchor } from '../writing/box-place.ts';

export type ViewName = 'team' | 'map' | 'out';

export interface View {
  show(): void;
  hide(): void;
  /** Who stands where may have changed. Asked only while the view is shown. */
  layout(): void;
  /** Nearer with 1, further with -1, everything with 0. */
  zoom(direction: 1 | -1 | 0): void;
  /** The search or the filter is another one. */
  refit?(): void;
  /** For Enter in the search field: the first agent that matches. */
  focusFirst?(): void;
  reveal(agentId: string): void;
  /** Where an agent's card is now, for a box beside it. */
  anchorOf(agentId: string): Anchor | undefined;
  focusCard(agentId: string): void;
}

const views = new Map<ViewName, View>();
let shown: ViewName | undefined;

export const viewChanged = listeners<ViewName>();
/** Boxes that lie over a view close when it goes. */
export const viewLeaving = listeners();

export const offerView = (name: ViewName, view: View) => void views.set(name, view);
export const offeredViews = () => (['team', 'map', 'out'] as const).filter((name) => views.has(name));
export const shownView = () => shown;
export const currentView = () => shown && views.get(shown);

export function initialView(): ViewName {
  const asked = QS.get('view');
  const wanted = offeredViews().find((name) => name === asked);
  return wanted ?? (storedChoice('agentsLive.view') === 'map' && views.has('map') ? 'map' : 'team');
}

export function setView(name: ViewName) {
  viewLeaving.tell();
  if (shown !== name) currentView()?.hide();
  shown = name;
  if (name !== 'out') storeChoice('agentsLive.view', name);
  document.body.dataset.view = name;
  viewChanged.tell(name);
  views.get(name)!.show();
}
