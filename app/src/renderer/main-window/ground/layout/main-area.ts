// What fills the area beside the sidebar. A pane takes this area with `giveMainArea`, which closes the one before.
//
// In a narrow window, or with large text, the sidebar folds first, then the chat gives way to the screen. In a low
// window the list of agents keeps three rows, and what is around it scrolls or folds.
import { $ } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';

export type MainArea = 'chat' | 'panel' | 'screen' | 'screen-and-chat' | 'team-and-chat';

const changed = listeners();
let area: MainArea = 'chat';
/** Closes the pane in the main area. Undefined while the chat is there: the chat is never closed, only covered. */
let closePane: (() => void) | undefined;

export const mainArea = () => area;

/**
 * The smallest width in pixels that each main area needs beside the sidebar. A chat beside something else may be
 * narrower than a chat alone.
 */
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

/**
 * Gives the main area to a pane, whose `close` is called once another pane or the chat has the area. The stylesheet
 * shows the panes that belong to the `data-area` set here.
 */
export function giveMainArea(next: MainArea, close?: () => void) {
  if (next === area) return;
  const closeLast = closePane;
  closePane = close;
  area = next;
  $('view-main').dataset.area = area;
  changed.tell();
  if (closeLast !== closePane) closeLast?.();
}

/** Whether the pane with this `close` has the main area. It no longer has it while it is being closed. */
export const hasMainArea = (close: () => void) => closePane === close;

/** Closes what covers the chat. Panes beside the chat stay. */
export function showChat() {
  if (!isChatShown()) giveMainArea('chat');
}
