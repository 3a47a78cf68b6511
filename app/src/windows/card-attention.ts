// Tells the owner about waiting approval cards: by the taskbar, notices, the tray and the main window.
import { tellWindow } from '../foundation/event-hub.ts';
import { focus, hosted, type HeadInfo, type SheetEvent } from '../local-actions/approval-sheet.ts';
import { tm } from '../settings/main-words.ts';
import { withUnseenSpelled } from '../shared/unseen-marks.ts';
import { mainWindow, windowHidden } from './main-window.ts';
import { notify, notifyAsWritten } from './notices.ts';
import { paintTrayTooltip } from './tray.ts';

/** The approval card that is next in line, until the owner has been told about it. */
let unannounced: HeadInfo | undefined;

export function onSheetEvent(event: SheetEvent) {
  switch (event.type) {
    case 'head':
      unannounced = event.card;
      return announceHostedCard();
    case 'expired':
      return notify(tm('notify_approval_expired', agentOf(event.card)), phraseOf(event.card), () =>
        tellWindow('open-waiting', {}),
      );
    case 'count': {
      const { count, head, askers } = event;
      if (!head) unannounced = undefined;
      paintTrayTooltip();
      tellWindow('approvals:local', {
        count,
        head: head && { agent_name: head.agent_name, kind: head.kind },
        askers,
      });
    }
  }
}

/** Notifies the owner about a card in the main window. In the corner window, the notice would only cover the card. */
export function announceHostedCard() {
  const card = unannounced;
  if (!card || !hosted()) return;
  unannounced = undefined;
  if (!mainWindow()?.isFocused()) mainWindow()?.flash();
  if (!windowHidden()) return;
  notifyAsWritten(tm('notify_approval', agentOf(card)), phraseOf(card), focus);
}

const agentOf = ({ agent_name }: HeadInfo) => ({ agent: agent_name || tm('agent') });
const phraseOf = ({ kind, subject }: HeadInfo) =>
  [kind && tm(`perm_kind_${kind}`), withUnseenSpelled(subject)].filter(Boolean).join(': ');
