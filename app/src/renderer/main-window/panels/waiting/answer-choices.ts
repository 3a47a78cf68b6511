// Answering an agent's question from outside its conversation.
import type { WaitingQuestion } from '../../../../shared/records/waiting.ts';
import { answerQuestion, choiceButton } from '../../chat/cards/index.ts';
import { place } from '../../ground/place/index.ts';
import { answersOf } from './answer-order.ts';
import { controlRow } from './waiting-row.ts';

/** Nothing when there is no choice to make. The buttons rest from a click on, unless `pick` answers false. */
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
  controls.element.onclick = (event) => event.stopPropagation(); // they may stand in a row that leads somewhere
  return controls.element;
}

/** Sends only when `open` has led to the question's own conversation. Answers whether the question waits no more. */
export async function answerInConversation(
  { agent_id, conversation_id, team_mission_input_request_id }: WaitingQuestion,
  answer: string,
  open: () => Promise<unknown>,
): Promise<boolean> {
  await open();
  if (place.agentId !== agent_id || (conversation_id && place.conversationId !== conversation_id))
    return false;
  const result = await answerQuestion(answer, team_mission_input_request_id || '');
  return result.ok || Boolean(result.stale);
}
