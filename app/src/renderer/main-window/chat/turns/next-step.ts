// Shows the result of the last turn and what could follow, below the last reply. The platform may write the result long
// after the run has ended, or continue the work by itself, so the conversation is read again a few times.
import type { NextStep, RunPlan } from '../../../../shared/records/chat.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { isOpen, place, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { sendText } from '../composer/index.ts';
import { changeRun, onRunChanged, onRunEvent, restoreActiveRun } from '../run/index.ts';
import { hasMessageAfter, idOf, transcript, turnTail } from '../transcript/index.ts';
import { nextStepOf, rememberNextStep } from './turn-close.ts';

const lookSeconds = [4, 9, 16, 26, 38, 46];

let looks: number[] = [];
let box: HTMLElement | undefined;

export function startNextStep() {
  onRunEvent('turn_next_step', ({ metadata }) => {
    if (rememberNextStep(metadata?.message_id, metadata?.next_step)) transcript().paintTurnTail();
  });
  turnTail.fill('closedPlan', closeTurnPlan);
  turnTail.fill('nextStep', ({ tail }) => {
    const step = closeOfLastTurn();
    box = step && tail.appendChild(buildNextStep(step, idOf(lastMessage()!)));
  });
  onRunChanged(() => state.run.busy && box?.remove());
  whenSettled.fill('nextStep', ({ kind }) => kind === 'terminal' && watchForNextStep());
}

/** The last stored message, unless a message that only this window knows follows it. */
function lastMessage() {
  const last = transcript().rows().at(-1);
  return last && !hasMessageAfter(last.element) ? last.message : undefined;
}

function closeOfLastTurn() {
  const last = lastMessage();
  return last && !state.run.busy ? nextStepOf(last) : undefined;
}

/** Shows the run's final plan, stored with the turn: a run may end without marking its last steps as done. */
function closeTurnPlan() {
  const [shown, closed] = [state.run.plan, closeOfLastTurn()?.plan];
  if (shown && closed && checklistOf(shown) !== checklistOf(closed))
    changeRun({ plan: { ...shown, ...closed } });
}

const checklistOf = ({ steps }: RunPlan) => JSON.stringify(steps.map((step) => [step?.title, step?.status]));

function buildNextStep({ recap, question, options = [] }: NextStep, after: string) {
  const section = localize(el('section', 'next-step'), () => t('next_step_title'), 'ariaLabel');
  const head = section.appendChild(el('div', 'next-step-title'));
  head.append(
    iconEl('steps', 13),
    el('span', '', () => t('next_step_title')),
  );
  section.appendChild(el('p', 'next-step-recap', recap)).dir = 'auto';
  if (!question) return section;

  section.appendChild(el('p', 'next-step-question', question)).dir = 'auto';
  const buttons = options.flatMap(({ label, message }, at) => {
    if (!label || !message) return [];
    const button = el('button', at === 0 ? 'primary' : '');
    button.append(el('bdi', '', label));
    button.onclick = () => answerWith(message, `next ${after} ${at}`);
    return button;
  });
  if (buttons.length) section.appendChild(el('div', 'next-step-actions')).append(...buttons);
  return section;
}

function answerWith(message: string, id: string) {
  $('input').focus(); // the button disappears when the message is sent
  void sendText(message, '', { id });
}

function watchForNextStep() {
  const own = qv2OfOpenBusiness();
  const { agentId, conversationId } = place;
  const { lastRunId } = state.run;
  const isIdleHere = () => isOpen(agentId, conversationId) && !state.run.busy;

  async function look() {
    if (!isIdleHere()) return;
    const [last, mine] = [lastMessage(), looks];
    // the owner didn't ask for this read, so a failure isn't shown; the next read tries again
    const answer = await own.listMessages(agentId, conversationId).catch(() => null);
    if (!answer || !isIdleHere() || looks !== mine) return;
    if (answer.active_run?.id && String(answer.active_run.id) !== lastRunId) {
      endLooks();
      return restoreActiveRun(answer.active_run);
    }
    if (!last || nextStepOf(last)) return;
    const stored = answer.messages?.find((message) => idOf(message) === idOf(last));
    if (rememberNextStep(last.id, stored?.metadata?.next_step)) transcript().paintTurnTail();
  }

  endLooks();
  looks = lookSeconds.map((seconds) => window.setTimeout(look, seconds * 1000));
}

function endLooks() {
  for (const timer of looks) clearTimeout(timer);
  looks = [];
}
