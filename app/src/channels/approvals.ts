import { answerCard, currentState, focus, textFrom } from '../local-actions/approval-sheet.ts';
import { resizeCorner } from '../windows/approval-corner.ts';
import { beginHosting } from '../windows/approval-host.ts';
import { closeSignInCard, listSignInCards, openSignInOf } from '../windows/sign-in-cards.ts';
import { answer, answerFrom } from './registry.ts';

export function registerApprovalChannels() {
  answer('approval:state', currentState);
  answer('approval:text', textFrom);
  answerFrom('approval:answer', ({ page }, id, given) => answerCard(page, id, given));
  answer('approval:resize', resizeCorner);
  answer('approval:focus', focus);
  answer('approval:host', () => {
    beginHosting();
    return currentState();
  });

  answer('local-signin:open', openSignInOf);
  answer('local-signin:close', (id) => {
    closeSignInCard(id);
    return true;
  });
  answer('local-signin:list', listSignInCards);
}
