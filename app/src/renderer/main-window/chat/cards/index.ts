// The cards in the conversation: questions, approvals, requests for accounts, and requests to act on this computer.
import './cards.css';
import { startAccessRequests } from './access-requests.ts';
import { startApprovals } from './approval-card.ts';
import { startCardFrames } from './card-frame.ts';
import { startLocalApprovals } from './local-approval-card.ts';
import { startQuestions } from './open-question.ts';
import { startOutsideSignIns } from './outside-sign-ins.ts';
import { startProgramSignIns } from './program-sign-in-card.ts';

export { loadRequests, onRequestEnded } from './access-requests.ts';
export {
  decideAwayFromCard,
  isDecidedHere,
  onApprovalDecided,
  onDecisionUnderWay,
  revealApproval,
} from './approval-card.ts';
export {
  approvalAgentId,
  approvalConversationId,
  approvalId,
  approvalParts,
} from '../../../approval-card/index.ts';
export { statusLine, type Note } from './card-frame.ts';
export { revealLocalCard } from './local-approval-card.ts';
export { answerQuestion, onQuestionEnded } from './open-question.ts';
export { cancelSignIn, checkSignIn, isUnderWay, signInWords, whenConnected } from './outside-sign-ins.ts';
export { choiceButton } from './question-card.ts';
export type { Choice } from './question-model.ts';

export function startCards() {
  startCardFrames();
  startOutsideSignIns();
  startAccessRequests();
  startApprovals();
  startQuestions();
  startLocalApprovals();
  startProgramSignIns();
}
