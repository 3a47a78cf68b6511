// The views of one team: cards, map and deliverables. Only one view is shown at a time.
import { listeners } from '../../shared/listeners.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { QS } from '../page/environment.ts';
import type { Anchor } from '../writing/box-place.ts';

export type ViewName = 'team' | 'map' | 'out';

export interface View {
  show(): void;
  hide(): void;
  /** Called when the arrangement of agents may have changed, but only while the view is shown. */
  layout(): void;
  /** Zooms the view: 1 zooms in, -1 zooms out, 0 shows everything. */
  zoom(direction: 1 | -1 | 0): void;
  /** Called when the search or the filter has changed. */
  refit?(): void;
  /** Focuses the first agent that matches, for Enter in the search field. */
  focusFirst?(): void;
  reveal(agentId: string): void;
  /** Where an agent's card is on the screen now, to place a box beside it. */
  anchorOf(agentId: string): Anchor | undefined;
  focusCard(agentId: string): void;
}

const views = new Map<ViewName, View>();
let shown: ViewName | undefined;

export const viewChanged = listeners<ViewName>();
/** Tells that the current view is about to close, so that boxes over it close too. */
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
