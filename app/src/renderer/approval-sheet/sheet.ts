import { ARM_DELAY_MS, type ApprovalCard, type ApprovalState } from '../../shared/records/approval.ts';
import {
  agentName,
  answerControls,
  cardPieces,
  runSentence,
  waitsLine,
  wish,
  type AnswerControls,
} from '../approval-card/index.ts';
import { makeAvatar } from '../controls/avatar.ts';
import { $ } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';
import { tf } from '../words/lookup.ts';
import { askForHeight } from './height.ts';

let shown: { id: string; controls: AnswerControls; waits: ReturnType<typeof waitsLine> } | undefined;

/** Shows the waiting card. A card that is already shown isn't drawn again, since the owner may be reading it. */
export function render({ item: card, waiting }: ApprovalState) {
  $('sheet').classList.toggle('hidden', !card);
  if (!card) return clear();
  if (card.id === shown?.id) shown.controls.closeMenu();
  else draw(card);
  shown?.waits.show(card);
  localize($('sheet-waiting'), () => tf('perm_more_waiting', { n: waiting }));
  $('sheet-waiting').classList.toggle('hidden', !waiting);
  askForHeight();
}

export function denyShownCard() {
  shown?.controls.answer({ choice: 'deny' });
}

function draw(card: ApprovalCard) {
  $('sheet-avatar').replaceChildren(makeAvatar({ id: card.agent_id, name: card.agent_name.trim() || '·' }));
  localize($('sheet-name'), () => agentName(card));
  localize($('sheet-verb'), () => runSentence(card) || wish(card));

  const waits = waitsLine();
  $('sheet-body').replaceChildren(...cardPieces(card), waits.element);
  const subject = $('sheet-body').querySelector('.ask-subject');
  if (subject) subject.id = 'sheet-subject';
  $('sheet-body').scrollTop = 0;

  // The window takes a moment to open. The time until then doesn't count towards the delay before the buttons work.
  const armedAt = Math.max(card.armed_at, Date.now() + ARM_DELAY_MS);
  const controls = answerControls({ ...card, armed_at: armedAt });
  $('sheet-answers').replaceChildren(controls.element);
  shown = { id: card.id, controls, waits };
}

function clear() {
  shown = undefined;
  $('sheet-body').replaceChildren();
  $('sheet-answers').replaceChildren();
}
