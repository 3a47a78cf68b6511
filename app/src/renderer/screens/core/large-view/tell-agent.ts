// Sends the owner's words to the agent in the large view: into its run while that goes on, else to the agent manager,
// with the agent's name in front.
import { isUnsure } from '../../../shared/unanswered.ts';
import { errorText } from '../../host/index.ts';
import type { Conversation } from '../conversation/index.ts';
import type { Thread } from '../conversation/thread.ts';
import { hasEnded } from '../board/card.ts';
import type { Calls } from '../routes.ts';
import { asSent, plain } from '../text.ts';
import { t } from '../words.ts';
import type { Target } from './open-view.ts';

/** The longest note that the platform accepts for a run. */
const LONGEST_NOTE = 2000;

interface Ways {
  calls: Calls;
  thread: Thread;
  conversation: Pick<Conversation, 'send'>;
}

export async function tellAgent({ calls, thread, conversation }: Ways, target: Target, words: string) {
  const { card, name } = target;
  const message = asSent(words);
  thread.add('you', message, { full: message });
  if (card?.run && card.agent && !hasEnded(card) && message.length <= LONGEST_NOTE) {
    const told = await calls.steer(card.agent, card.run, message).catch((failure: unknown) => {
      // the note may have arrived, and sending it to the agent manager as well would repeat it
      return isUnsure(failure) && errorText(failure);
    });
    if (told === true) return thread.add('agent', t('toldAgent', { agent: name }));
    if (told) return thread.add('error', told);
  }
  const goal = plain(card?.goal).slice(0, 160);
  const addressed = `${name}${goal ? ` (${goal})` : ''}: ${message}`;
  await conversation.send(addressed, { isShown: true });
}
