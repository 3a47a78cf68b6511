// The live team's own conversation panel, for the platform's site. In the app, conversations open in the app's chat.
import { late } from '../../shared/late.ts';
import { isLayerOpen } from '../chrome/layers.ts';
import { UNR } from '../live-model/unread.ts';
import { convLocal } from '../page/environment.ts';
import { showResult, offerPanel } from '../writing/conversation.ts';
import { cmdText } from '../writing/command-box.ts';
import { ownTellers } from '../writing/tell-owner.ts';
import { agentInPanel } from '../writing/writing-box.ts';

export function offerConversation() {
  const panel = late(() => import('./panel.ts'));
  offerPanel(
    (agentId, convId, options) => void panel.open(({ convOpen }) => convOpen(agentId, convId, options)),
  );
  // no notice for an answer that the owner is looking at
  ownTellers.push(({ convId, agentId }) =>
    convLocal() ? agentId === agentInPanel() : convId !== '' && convId === UNR.shown,
  );
  // the demo opens the answer instead of announcing it
  ownTellers.push((mission) => {
    if (mission.mode !== 'demo' || isLayerOpen('conversation') || cmdText()) return false;
    showResult(mission);
    return true;
  });
}
