/**
 * Sends messages from the live team. Each waits until its files are read and, if needed, until earlier messages to the
 * same agent are sent, even if its page is closed or another business is opened. The outcome goes to the live team's
 * page that is open by then.
 */
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { makeTurns } from '../foundation/turns.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { api, PlatformError } from '../platform/client.ts';
import { withFiles, type FileState, type ReadFile } from '../shared/message-files.ts';
import { noAnswerIn } from '../shared/no-answer.ts';
import { isOwnChat } from '../shared/own-chat.ts';
import { route } from '../shared/platform-path.ts';
import { canvasChannels, type TeamMessage, type TeamOutcome } from '../shared/records/team.ts';
import type { ShellPage } from '../shell/index.ts';
import {
  deliver,
  endOfMessage,
  isKept,
  keepFiles,
  keepMessage,
  messageIsBack,
  messagesOf,
  type OwnMessage,
} from './messages.ts';

const ANSWER_LIMIT = 60_000;
const LOOKUP_LIMIT = 15_000;
const MOST_ACCEPTED = 100;

type Ended = Pick<TeamOutcome, 'status' | 'data' | 'lost'>;

/** The outcome of a message that was never sent. */
const NOT_SENT: Ended = { status: 0 };

interface Sending {
  message: OwnMessage;
  /** The id of the message's conversation, in which the next message continues. */
  conversation: string;
  ended?: Ended;
}

const sendings = new Map<string, Sending>();
let turns = makeTurns();
let page: ShellPage | undefined;
/** Called for each message that wasn't accepted, since its page may be hidden or closed by then. */
let notSent = (_business: string, _why: Ended) => {};
export const whenNotSent = (listener: typeof notSent) => void (notSent = listener);

/** Forgets all messages at the sign-out. Messages that weren't sent yet are no longer sent. */
export function forgetTeamMessages() {
  sendings.clear();
  turns = makeTurns();
}

const isAccepted = ({ ended }: Sending) => ended?.status === 200;

/** From now on, tells this page what has become of messages, also of those that were sent before it was loaded. */
export function listenToTeam(there: ShellPage) {
  page = there;
  for (const message of messagesOf('team')) {
    if (sendings.has(message.id)) continue;
    const one: Sending = { message, conversation: '' }; // the message was sent by an earlier start of the app
    sendings.set(message.id, one);
    const sent = endOfMessage(message.id).then((answer) => (answer ? { status: 200 } : NOT_SENT));
    void sent.catch(failed).then((ended) => end(one, ended));
  }
  for (const one of sendings.values()) if (!isAccepted(one)) tell(one);
}

function tell({ message: { id, business = '', agentId, text, files }, ended }: Sending) {
  const back = ended && ended.status !== 200 ? (files as ReadFile[]) : [];
  const outcome: TeamOutcome = { id, business, agentId, written: text, files: back, ...ended };
  page?.send(canvasChannels.outcome, outcome);
}

/** Forgets a failed message. Call it when the page has the message's text again. */
export function takeBack(id: string) {
  const one = sendings.get(id);
  if (!one?.ended || isAccepted(one)) return;
  sendings.delete(id);
  messageIsBack(id);
}

/** Sends a message that the owner wrote on the live team's page. `reading` resolves when its files are read. */
export function sendFromTeam(business: string, message: TeamMessage, reading?: Promise<FileState[]>) {
  const { id, agentId, written, waitsForEarlier } = message;
  const own: Sending = {
    message: { id, writtenIn: 'team', business, agentId, conversation: '', text: written, files: [] },
    conversation: '',
  };
  sendings.set(id, own);
  keepMessage(own.message);
  const read = reading?.then((files) => {
    own.message.files = files.filter((file) => typeof file === 'object');
    keepFiles(id, own.message.files);
    return files;
  });
  const send = async () => {
    own.conversation = sendings.get(message.after)?.conversation ?? '';
    const body = withRead(message, await read);
    const known = body && message.continuesConversation ? await conversationFor(message, own) : '';
    return body && isKept(id) ? start(own, body, known) : NOT_SENT;
  };
  const work = () => withBusiness(business, send).catch(failed);
  void turns.take(waitsForEarlier ? [`${business} ${agentId}`] : [], work).then((ended) => end(own, ended));
}

function end(one: Sending, ended: Ended) {
  if (sendings.get(one.message.id) !== one) return;
  one.ended = ended;
  const accepted = [...sendings.values()].filter(isAccepted);
  for (const { message } of accepted.slice(0, -MOST_ACCEPTED)) sendings.delete(message.id);
  tell(one);
  if (!isAccepted(one)) notSent(one.message.business ?? '', ended);
}

/**
 * The conversation to continue. Empty if there is none, or if the agent's conversations can't be read; then a new one
 * begins.
 */
async function conversationFor({ agentId, conversation }: TeamMessage, own: Sending): Promise<string> {
  if (own.conversation || conversation) return own.conversation || conversation;
  const path = route`/api/agents/${agentId}/conversations?limit=20`;
  const answer = await api('GET', path, undefined, { timeoutMs: LOOKUP_LIMIT }).catch(() => undefined);
  return textOrJson(asRecords(asFields(answer).conversations).find(isOwnChat)?.id);
}

async function start(own: Sending, { title, ...body }: Fields, known: string): Promise<Ended> {
  const isTaken = ({ run_id, accepted }: Fields) => Boolean(run_id) && accepted !== false;
  const { answer: data } = await deliver(own.message, {
    path: route`/api/agents/${own.message.agentId}/chat/start`,
    words: textOrJson(body.message),
    body: { ...body, ...(known ? { conversation_id: known } : title ? { title } : {}) },
    isTaken,
    timeoutMs: ANSWER_LIMIT,
  });
  const conversation = { id: textOrJson(asFields(data.conversation).id) || known };
  if (!isTaken(data)) return { status: 409, data: { detail: 'not accepted', ...data } };
  own.conversation = conversation.id;
  return { status: 200, data: { ...data, conversation, messages: rowsOf(data) } };
}

/** The messages' ids, roles and times. Their texts are left out, since the page has them already. */
const rowsOf = ({ messages }: Fields) =>
  asRecords(messages).map(({ id, role, created_at }) => ({ id, role, created_at }));

const failed = (failure: unknown): Ended =>
  failure instanceof PlatformError
    ? { status: failure.status, data: failure.data }
    : { status: 0, lost: noAnswerIn(failure) };

/** The body with the files' texts. Undefined if there is no text, or if a file was lost when its page was closed. */
function withRead({ body, written }: TeamMessage, read?: FileState[]): Fields | undefined {
  if (!read || body.message) return body;
  if (read.includes('lost')) return undefined;
  const { text, langText, imageRefs, title } = withFiles(
    written,
    read.filter((file) => typeof file === 'object'),
  );
  const pictures = imageRefs.length ? { image_refs: imageRefs } : {};
  return text ? { ...body, message: text, language_input_text: langText, title, ...pictures } : undefined;
}
