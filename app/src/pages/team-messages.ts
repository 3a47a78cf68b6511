/**
 * What the owner sends from the live team. Its page hands each message over at the press, and from then on it hangs on no
 * page and on no open business: it waits for its files and its turn, leaves, and its end is told to whichever page is there.
 * Until it is accepted its words stand on the disk, so that they come back when it surely wasn't sent.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { readSealed, writeSealed } from '../foundation/sealed-file.ts';
import type { SecretStorage } from '../foundation/secret-storage.ts';
import { makeTurns } from '../foundation/turns.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { outcomesOf } from '../platform/change-register.ts';
import { api, PlatformError } from '../platform/client.ts';
import { withFiles } from '../shared/message-files.ts';
import { NO_ANSWER, noAnswerIn } from '../shared/no-answer.ts';
import { isOwnChat } from '../shared/own-chat.ts';
import { route } from '../shared/platform-path.ts';
import { canvasChannels, type TeamMessage, type TeamOutcome } from '../shared/records/team.ts';
import type { ShellPage } from '../shell/index.ts';
import { dropFiles, readingOf, type FileState } from './team-files.ts';

const ANSWER_LIMIT = 60_000;
const LOOKUP_LIMIT = 15_000;
/** How often, and how many times, a start looks for what the one before has left on its way. */
const LOOKS_EVERY = 3000;
const MOST_LOOKS = 8;
const MOST_ACCEPTED = 100;

type Ended = Pick<TeamOutcome, 'status' | 'data' | 'lost'>;

/** It never left, and there is nothing to say of it. */
const NOT_SENT: Ended = { status: 0 };

interface Kept {
  id: string;
  /** Its name on the way to the platform: of a further try, that of the first one. */
  change: string;
  business: string;
  agentId: string;
  written: string;
  /** Its words are a draft again without an answer: sent as they are, they are a further try. */
  isUnsure?: boolean;
}

interface Sending extends Kept {
  /** In which the next message of the line goes on. */
  conversation: string;
  ended?: Ended;
  /** The start before has left it, and nobody has asked yet what became of it. */
  isInherited?: boolean;
}

const sendings = new Map<string, Sending>();
let turns = makeTurns();
let store: { file: string; secrets: SecretStorage } | undefined;
let page: ShellPage | undefined;

export function openTeamMessages(profile: string, secrets: SecretStorage) {
  store = { file: join(profile, 'team-messages.bin'), secrets };
  for (const kept of asRecords(asFields(readSealed(store.file, secrets)).messages)) {
    const one = { ...(kept as unknown as Kept), conversation: '', isInherited: true };
    sendings.set(one.id, one);
  }
}

/** The account ends here. What hasn't left stays. */
export function forgetTeamMessages() {
  sendings.clear();
  turns = makeTurns();
  dropFiles();
  if (store) rmSync(store.file, { force: true });
}

const isAccepted = ({ ended }: Sending) => ended?.status === 200;

function write() {
  const messages = [...sendings.values()]
    .filter((one) => !isAccepted(one))
    .map(({ conversation: _conversation, ended: _ended, isInherited: _isInherited, ...kept }) => kept);
  if (store) writeSealed(store.file, store.secrets, { messages });
}

/** The live team's page has started, and hears how things end. */
export function listenToTeam(there: ShellPage) {
  if (page !== there) for (const event of ['loading', 'gone'] as const) there.on(event, dropFiles);
  page = there;
  for (const one of sendings.values()) {
    if (isAccepted(one) || one.isUnsure) continue;
    tell(one);
    if (!one.isInherited) continue;
    one.isInherited = false;
    void fromEarlierStart(one.change).then((ended) => end(one, ended));
  }
}

const tell = ({ id, business, agentId, written, ended }: Sending) =>
  page?.send(canvasChannels.outcome, { id, business, agentId, written, ...ended } satisfies TeamOutcome);

/** Its words are a draft again. */
export function takeBack(id: string) {
  const one = sendings.get(id);
  if (!one?.ended || isAccepted(one)) return;
  if (!one.ended.status) one.isUnsure = true;
  else sendings.delete(id);
  write();
}

export function sendFromTeam(business: string, message: TeamMessage) {
  const { agentId, written, inLine, files } = message;
  const change = earlierTry(message, business) ?? message.id;
  const own: Sending = { id: message.id, change, business, agentId, written, conversation: '' };
  sendings.set(own.id, own);
  write();
  const read = files && Promise.all(files.map(readingOf));
  const send = async () => {
    own.conversation = sendings.get(message.after)?.conversation ?? '';
    const body = withRead(message, await read);
    const known = body && message.goesOn ? await conversationFor(message, own) : '';
    return body && sendings.get(own.id) === own ? start(own, body, known) : NOT_SENT;
  };
  const work = () => withBusiness(business, send).catch(failed);
  void turns.take(inLine ? [`${business} ${agentId}`] : [], work).then((ended) => end(own, ended));
}

function end(one: Sending, ended: Ended) {
  if (sendings.get(one.id) !== one) return;
  one.ended = ended;
  const accepted = [...sendings.values()].filter(isAccepted);
  for (const { id } of accepted.slice(0, -MOST_ACCEPTED)) sendings.delete(id);
  write();
  tell(one);
}

/** The name of the same words to the same agent, where no answer had come: a slow platform may have done it since. */
function earlierTry({ agentId, written, body, files }: TeamMessage, business: string): string | undefined {
  const earlier = [...sendings.values()].filter(
    (one) => one.isUnsure && one.business === business && one.agentId === agentId,
  );
  for (const { id } of earlier) sendings.delete(id);
  return files
    ? undefined
    : earlier.find((one) => one.written === written && written === body.message)?.change;
}

/** None is found when that can't be read: the message then begins one. */
async function conversationFor({ agentId, conversation }: TeamMessage, own: Sending): Promise<string> {
  if (own.conversation || conversation) return own.conversation || conversation;
  const path = route`/api/agents/${agentId}/conversations?limit=20`;
  const answer = await api('GET', path, undefined, { timeoutMs: LOOKUP_LIMIT }).catch(() => undefined);
  return textOrJson(asRecords(asFields(answer).conversations).find(isOwnChat)?.id);
}

async function start(own: Sending, { title, ...body }: Fields, known: string): Promise<Ended> {
  const whole = { ...body, ...(known ? { conversation_id: known } : title ? { title } : {}) };
  const path = route`/api/agents/${own.agentId}/chat/start`;
  const data = asFields(await api('POST', path, whole, { id: own.change, timeoutMs: ANSWER_LIMIT }));
  const conversation = { id: textOrJson(asFields(data.conversation).id) || known };
  if (!data.run_id || data.accepted === false)
    return { status: 409, data: { detail: 'not accepted', ...data } }; // an answer without a run is a refusal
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
  if (!read) return body;
  if (read.includes('lost')) return undefined;
  const { text, langText, imageRefs, title } = withFiles(
    written,
    read.filter((file) => typeof file === 'object'),
  );
  const pictures = imageRefs.length ? { image_refs: imageRefs } : {};
  return text ? { ...body, message: text, language_input_text: langText, title, ...pictures } : undefined;
}

async function fromEarlierStart(id: string): Promise<Ended> {
  for (let look = 0; look < MOST_LOOKS; look++) {
    if (look) await pause(LOOKS_EVERY);
    const { [id]: outcome } = await outcomesOf([id]);
    if (outcome !== 'left') return { status: outcome === 'done' ? 200 : 0 };
  }
  return { status: 0, lost: NO_ANSWER };
}
