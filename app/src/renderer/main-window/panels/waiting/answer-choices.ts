// Lets the owner answer an agent's question outside of its conversation.
import type { WaitingQuestion } from '../../../../shared/records/waiting.ts';
import { answerQuestion, choiceButton } from '../../chat/cards/index.ts';
import { sendInto } from '../../chat/composer/index.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { place } from '../../ground/place/index.ts';
import { answersOf } from './answer-order.ts';
import { controlRow } from './waiting-row.ts';

/** A button for each answer offered; undefined if there is none. A click disables them, unless `pick` returns false. */
export function answerChoices(
  question: WaitingQuestion,
  pick: (label: string) => Promise<unknown>,
): HTMLElement | undefined {
  const answers = answersOf(question);
  if (!answers.length) return undefined;
  const areOptions = answers.some(({ description }) => description);
  const controls = controlRow(areOptions ? 'input-options' : 'input-choices');
  const buttons = answers.map((answer) => {
    const button = choiceButton(answer, areOptions, async () => {
      markPicked(button, true);
      if ((await pick(answer.label)) === false) markPicked(button, false);
    });
    return button;
  });
  function markPicked(button: HTMLElement, isPicked: boolean) {
    controls.disable(isPicked);
    button.classList.toggle('picked', isPicked);
  }
  controls.replace(buttons);
  controls.element.onclick = (event) => event.stopPropagation(); // the row around the buttons may react to clicks
  return controls.element;
}

/** Sends an answer in its conversation, once `open` has opened it. Returns whether the question is settled. */
export async function answerInConversation(
  {
    agent_id = '',
    conversation_id = '',
    team_mission_input_request_id: inputRequestId = '',
  }: WaitingQuestion,
  answer: string,
  open: () => Promise<unknown>,
): Promise<boolean> {
  const calls = qv2OfOpenBusiness();
  const isThere = () => place.agentId === agent_id && ['', place.conversationId].includes(conversation_id);
  const opening = open();
  // if the conversation opened at once, it gets the answer even if the owner leaves it while it loads
  const wasThere = conversation_id !== '' && isThere();
  await opening;
  if (!isThere() && !wasThere) return false;
  const result = isThere()
    ? await answerQuestion(answer, inputRequestId)
    : await sendInto({ agentId: agent_id, conversationId: conversation_id }, answer, {
        ...{ calls, answering: true, inputRequestId },
      });
  return result.ok || Boolean(result.stale);
}
