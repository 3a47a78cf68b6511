/**
 * What the owner sends from the live team. Its page hands each message over at the press, and from then on it hangs on no
 * page and on no open business: it waits for its files and its turn, leaves, and its end is told to whichever page is there.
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

/** It never left, and there is nothing to say of it. */
const NOT_SENT: Ended = { status: 0 };

interface Sending {
  message: OwnMessage;
  /** In which the next message of the line goes on. */
  conversation: string;
  ended?: Ended;
}

const sendings = new Map<string, Sending>();
let turns = makeTurns();
let page: ShellPage | undefined;
/** Hears of each that wasn't accepted: its page may be out of sight, or of another business by then. */
let notSent = (_business: string, _why: Ended) => {};
export const whenNotSent = (listener: typeof notSent) => void (notSent = listener);

/** The account ends here. What hasn't left stays. */
export function forgetTeamLine() {
  sendings.clear();
  turns = makeTurns();
}

const isAccepted = ({ ended }: Sending) => ended?.status === 200;

/** The live team's page has started, and hears how things end. */
export function listenToTeam(there: ShellPage) {
  page = there;
  for (const message of messagesOf('team')) {
    if (sendings.has(message.id)) continue;
    const one: Sending = { message, conversation: '' }; // the start before has left it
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

/** Its words are a draft again. */
export function takeBack(id: string) {
  const one = sendings.get(id);
  if (!one?.ended || isAccepted(one)) return;
  sendings.delete(id);
  messageIsBack(id);
}

/** `reading` are its files, some of which may still be on their way to us. */
export function sendFromTeam(business: string, message: TeamMessage, reading?: Promise<FileState[]>) {
  const { id, agentId, written, inLine } = message;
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
    const known = body && message.goesOn ? await conversationFor(message, own) : '';
    return body && isKept(id) ? start(own, body, known) : NOT_SENT;
  };
  const work = () => withBusiness(business, send).catch(failed);
  void turns.take(inLine ? [`${business} ${agentId}`] : [], work).then((ended) => end(own, ended));
}

function end(one: Sending, ended: Ended) {
  if (sendings.get(one.message.id) !== one) return;
  one.ended = ended;
  const accepted = [...sendings.values()].filter(isAccepted);
  for (const { message } of accepted.slice(0, -MOST_ACCEPTED)) sendings.delete(message.id);
  tell(one);
  if (!isAccepted(one)) notSent(one.message.business ?? '', ended);
}

/** None is found when that can't be read: the message then begins one. */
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

/** Their contents may be long, and the page knows them. */
const rowsOf = ({ messages }: Fields) =>
  asRecords(messages).map(({ id, role, created_at }) => ({ id, role, created_at }));

const failed = (failure: unknown): Ended =>
  failure instanceof PlatformError
    ? { status: failure.status, data: failure.data }
    : { status: 0, lost: noAnswerIn(failure) };

/** Nothing when no words are left to send, or when a file was lost with its page. */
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
