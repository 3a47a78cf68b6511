// The pieces of a card that asks the owner about a local action, for every place that shows one.
import './approval-card.css';

export { answerControls, type AnswerControls } from './answer-controls.ts';
export {
  approvalBelongsHere,
  approvalConversationId,
  approvalId,
  approvalParts,
  approvalTool,
  mayBeStanding,
} from './approval-words.ts';
export { changedLines } from './changed-lines.ts';
export { offersOf, rememberLabel } from './offers.ts';
export { isWarning, noteKeys, noteLines, riskLines, uncoveredNote } from './risk-lines.ts';
export { detailBlock, subjectBlock } from './text-blocks.ts';
export { agentName, kindPhrase, runSentence, sentence, wish } from './wording.ts';
