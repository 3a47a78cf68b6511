// Lets the main window show approval cards, as long as its page is able to.
import { tellWindow } from '../foundation/event-hub.ts';
import { showWaitingCard, type CardHost } from '../local-actions/approval-sheet.ts';
import { announceHostedCard } from './card-attention.ts';
import { mainWindow, showMain } from './main-window.ts';

let approvalHostReady = false;

export const approvalHost: CardHost = {
  ready: () => approvalHostReady,
  send: (state) => tellWindow('approval:update', state),
  reveal({ agent_id, conversation_id }) {
    showMain();
    tellWindow('approval:reveal', { agent_id, conversation_id });
  },
  isSender: (page) => page === mainWindow()?.page,
};

/** Begins to show approval cards in the main window, when its page has reported that it can. */
export function beginHosting() {
  const window = mainWindow();
  if (!window || approvalHostReady) return;
  approvalHostReady = true;
  const stops = [window.page.on('loading', lose), window.page.on('gone', lose), window.on('closed', lose)];
  // the page first gets the answer to the call that began this, and then the card
  setImmediate(() => {
    showWaitingCard();
    announceHostedCard();
  });

  function lose() {
    approvalHostReady = false;
    for (const stop of stops) stop();
    showWaitingCard();
  }
}
