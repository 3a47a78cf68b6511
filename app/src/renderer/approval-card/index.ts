// The parts of a card that asks the owner about a local action, for every place that shows such a card.
import './approval-card.css';

export { answerControls, type AnswerControls } from './answer-controls.ts';
export {
  approvalAgentId,
  approvalBelongsHere,
  approvalConversationId,
  approvalId,
  approvalParts,
  approvalTool,
  isFree,
  mayBeStanding,
} from './approval-words.ts';
export { cardPieces } from './card-pieces.ts';
export { offersOf, rememberLabel } from './offers.ts';
export { readableNodes } from './shown-text.ts';
export { waitsLine } from './waits-line.ts';
export { agentName, kindPhrase, ruledPhrase, runSentence, sentence, wish } from './wording.ts';
