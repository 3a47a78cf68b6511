// Who has the area beside the sidebar. Panes don't watch each other: each shows itself by this, and leaves when it
// has lost the area.
//
// In a narrow window, or with large text, the sidebar folds first, then the chat gives way to the screen. In a low one
// the list of agents keeps three rows, and what stands around it scrolls or folds.
import { $ } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';

export type MainArea = 'chat' | 'panel' | 'screen' | 'screen-and-chat' | 'team-and-chat';

const changed = listeners();
let area: MainArea = 'chat';

export const mainArea = () => area;

/** The least width of what stands beside the sidebar. A chat beside something else may be narrower than one alone. */
const least: Record<MainArea | 'two-chats' | 'side-pane-too', number> = {
  chat: 380,
  'two-chats': 340 + 320,
  'side-pane-too': 320 + 300,
  panel: 380,
  screen: 480,
  'screen-and-chat': 320 + 480,
  'team-and-chat': 320 + 480,
};
export const widthFor = (wanted: keyof typeof least) => least[wanted];
export const onMainArea = changed.add;

export const isChatShown = () => area !== 'panel' && area !== 'screen';

/** The page's style shows the panes by the mark `data-area` of the layout. */
export function giveMainArea(next: MainArea) {
  if (next === area) return;
  area = next;
  $('view-main').dataset.area = area;
  changed.tell();
}

/** What covers the chat goes; what stands beside it stays. */
export function showChat() {
  if (!isChatShown()) giveMainArea('chat');
}
