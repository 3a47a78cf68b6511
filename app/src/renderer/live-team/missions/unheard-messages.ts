// Messages that a page on the platform's site was sending when it was closed or reloaded. It never got the answers, so
// the next page looks on the platform which of the messages arrived. In the app the main process does this.
import { serverMs } from '../../shared/platform-time.ts';
import { storeChoice, storedList } from '../../shared/stored-choices.ts';
import { fieldsOf, listIn } from '../live-model/records.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';

export interface Unheard {
  id: string;
  agentId: string;
  /** Empty for a message that begins a conversation. */
  conversation: string;
  /** The message as the platform shows it. */
  text: string;
  /** The part of `text` that the owner typed. */
  written: string;
  /** When it was sent, by this computer's clock. */
  at: number;
}

const KEY = 'agentsLive.unheard';
/** If a message isn't on the platform after this time, it didn't arrive. */
const SHOWN_WITHIN = 15_000;
const LOOKS_EVERY = 3000;
const MOST_LOOKS = 8;
/**
 * How wrong the computed time of the platform may be, in milliseconds: its `date` header has only whole seconds, and
 * the answer takes a moment to arrive.
 */
const NEAR = 2000;

/** Messages sent by earlier pages that were closed or reloaded before the answer came. */
export const unheardMessages = () => storedList<Unheard>(KEY);

export function forgetUnheard(id: string) {
  const left = unheardMessages().filter((one) => one.id !== id);
  storeChoice(KEY, left.length ? JSON.stringify(left) : null);
}

/** Stores a message that is being sent now, until `forgetUnheard` is called. */
export function noteUnheard(message: Unheard) {
  storeChoice(KEY, JSON.stringify([...unheardMessages(), message]));
}

/** The conversation in which a message arrived. Empty if it didn't arrive, undefined if the platform doesn't tell. */
export async function whereArrived(message: Unheard): Promise<string | undefined> {
  for (let looks = 1; ; looks++) {
    const found = await look(message).catch(() => undefined);
    const isSure = found || (found === '' && Date.now() - message.at > SHOWN_WITHIN);
    if (isSure || looks === MOST_LOOKS) return found;
    await new Promise((resolve) => setTimeout(resolve, LOOKS_EVERY));
  }
}

/** Reads an answer together with the platform's time, as this computer's clock may be wrong. */
const timed = {
  take: async (answer: Response) => ({
    now: Date.parse(answer.headers.get('date') ?? '') || Date.now(),
    said: await answer.json(),
  }),
};

async function look({ agentId, conversation, text, at }: Unheard): Promise<string> {
  const newIn = (list: string, answer: unknown) => {
    const { now, said } = fieldsOf(answer);
    const sentAt = at + Number(now) - Date.now() - NEAR;
    return listIn(said, list).filter((row) => serverMs(row.created_at as string) >= sentAt);
  };
  const places = conversation
    ? [conversation]
    : newIn('conversations', await Live.conversations(agentId, timed)).map(({ id }) => str(id));
  for (const place of places) {
    const messages = newIn('messages', await Live.messages(agentId, place, timed));
    if (messages.some(({ role, content }) => role === 'user' && str(content) === str(text))) return place;
  }
  return '';
}
