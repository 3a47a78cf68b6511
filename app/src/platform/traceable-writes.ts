/**
 * Finds out whether a change without an answer was done, if the platform shows it: a message appears in its
 * conversation, a decided approval disappears from the list. Then the owner needn't be asked.
 */
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { isRoute, route, type Route } from '../shared/platform-path.ts';
import { platformTimeOf } from './clock.ts';

export interface Sent {
  path: string;
  fields: Fields;
  /** True if the request named no business: what it changes may belong to any of the owner's businesses. */
  anyBusiness?: boolean;
}

/** The platform's present records, which are read to find out whether a change without an answer was done. */
interface Seen {
  answer: Fields;
  /** Whether a record was made after the change was sent, by the platform's clock. */
  isNew(row: Fields): boolean;
}

export type Look = (path: Route) => Promise<Seen>;
/**
 * Returns what the lost answer would have contained; undefined if the change wasn't done. Fails if that can't be found
 * out.
 */
type Trace = (sent: Sent, look: Look) => Promise<Fields | undefined>;

const TRACES: Record<string, Trace> = {
  '/api/agents': agentMade,
  '/api/agents/{agent}/chat/start': messageArrived,
  '/api/agents/{agent}/mailbox/send': mailSent,
  '/api/agents/{agent}/runs/{run}/steer': noteArrived,
  '/api/agents/{agent}/conversations/{conversation}/branch': conversationBegun,
  '/api/agents/{agent}/conversations/{conversation}/continue-new': conversationBegun,
  '/api/agents/{agent}/tasks': taskMade,
  '/api/agents/{agent}/goals/{goal}/run-now': runBegun,
  '/api/agents/{agent}/tasks/{task}/run-now': runBegun,
  '/api/agents/{agent}/triggers/{trigger}/run-now': runBegun,
  '/api/agents/skills/{skill}/run': runBegun,
  '/api/agents/approvals/{approval}/{decision}': approvalDecided,
  '/api/agents/{agent}/action-requests/{request}/{decision}': requestDecided,
};
const TRACEABLE_ROUTES = Object.keys(TRACES);

const routeOf = (path: string) => TRACEABLE_ROUTES.find((named) => isRoute(named, path)) ?? '';

export const traceOf = (path: string): Trace | undefined => TRACES[routeOf(path)];

/** Whether the change starts a run. The same request some hours later is meant as a new run, not as another try. */
export const isRun = (path: string) => traceOf(path) === runBegun;

/** A change's path without the owner's decision: approving and rejecting the same thing give the same text. */
export const questionOf = (path: string) =>
  routeOf(path).endsWith('/{decision}') ? path.slice(0, path.lastIndexOf('/')) : path;

/** Whether the change sends the owner's decision on an approval or on an agent's request for access. */
export const isDecision = (path: string) => questionOf(path) !== path;

/** The text and the conversation of a message. Two tries of the same message may differ in other fields. */
export function messageIn(sent: Sent): string | undefined {
  const { message, conversation_id } = traceOf(sent.path) ? sent.fields : {};
  return typeof message === 'string'
    ? JSON.stringify([message.trim(), textOrJson(conversation_id)])
    : undefined;
}

/** The fields by which a change can be found on the platform. */
const TRACED = ['agent_id', 'conversation_id', 'message', 'name', 'note', 'subject', 'title', 'to'];

/** The values of `TRACED` in a change, which are stored so that the change can be searched for later. */
export function tracedFields(sent: Sent): Fields | undefined {
  if (!traceOf(sent.path)) return undefined;
  const { fields } = sent;
  return Object.fromEntries(TRACED.filter((name) => name in fields).map((name) => [name, fields[name]]));
}

const part = ({ path }: Sent, at: number) => decodeURIComponent(path.split('/')[at] ?? '');
const agentOf = (sent: Sent) => textOrJson(sent.fields.agent_id) || part(sent, 3);
const plain = (words: unknown) => textOrJson(words).trim();

async function newRuns(agent: string, look: Look): Promise<Fields[]> {
  const { answer, isNew } = await look(route`/api/agents/${agent}/runs?limit=15&light=1`);
  return asRecords(answer.runs).filter((run) => isNew(run) && run.actor_type !== 'agent');
}

async function newConversations(agent: string, look: Look): Promise<Fields[]> {
  const { answer, isNew } = await look(route`/api/agents/${agent}/conversations?limit=30`);
  return asRecords(answer.conversations).filter(isNew);
}

/** Finds the owner's message by its text, since the answer with the message's id was lost. */
export const rowSaying = (
  rows: Fields[],
  isMeant: (words: string) => boolean,
  isNew: (row: Fields) => boolean,
) => rows.findLast((row) => row.role === 'user' && isMeant(plain(row.content)) && isNew(row));

/** Whether a record was made after the time `ms`, by the platform's clock. */
export function isSince(row: Fields, ms: number): boolean {
  const at = platformTimeOf(row.created_at ?? row.occurred_at);
  if (!at) throw new Error('a record without a time may be the new one');
  return at >= secondOf(ms);
}

/** Cuts a time to the second, since the times of some records have no fractions. */
const secondOf = (ms: number) => ms - (ms % 1000);

/** Finds the owner's message in a conversation. Undefined if it hasn't arrived. */
async function wordsIn(agent: string, conversation: string, words: unknown, look: Look) {
  const path = route`/api/agents/${agent}/conversations/${conversation}/messages?limit=20`;
  const { answer, isNew } = await look(path);
  return rowSaying(asRecords(answer.messages), (said) => said === plain(words), isNew);
}

async function messageArrived(sent: Sent, look: Look): Promise<Fields | undefined> {
  const agent = agentOf(sent);
  const { conversation_id: named, message } = sent.fields;
  const places = named ? [{ id: named }] : await newConversations(agent, look);
  for (const { id } of places) {
    const own = await wordsIn(agent, textOrJson(id), message, look);
    if (!own) continue;
    const run = (await newRuns(agent, look)).find(({ conversation_id }) => conversation_id === id);
    const run_id = textOrJson(run?.id) || textOrJson(own.run_id);
    return { accepted: true, conversation: { id }, run_id, messages: [own] };
  }
  return undefined;
}

/** Finds a note that was sent to a running agent. The note appears in the conversation of the run. */
async function noteArrived(sent: Sent, look: Look): Promise<Fields | undefined> {
  const agent = agentOf(sent);
  const { answer } = await look(route`/api/agents/${agent}/runs?limit=15&light=1`);
  const run = asRecords(answer.runs).find(({ id }) => id === part(sent, 5));
  const conversation = textOrJson(run?.conversation_id);
  const own = conversation && (await wordsIn(agent, conversation, sent.fields.note, look));
  return own ? { steered: true } : undefined;
}

async function mailSent(sent: Sent, look: Look): Promise<Fields | undefined> {
  const path = route`/api/agents/mailbox?limit=20&folder=sent&agent_id=${agentOf(sent)}`;
  const { answer, isNew } = await look(path);
  const { to, subject } = sent.fields;
  const [first = ''] = plain(to).split(/[\s,;]+/);
  return asRecords(answer.messages).find(
    (mail) => plain(mail.subject) === plain(subject) && textOrJson(mail.to).includes(first) && isNew(mail),
  );
}

function onlyOne([one, ...others]: Fields[]): Fields | undefined {
  if (others.length) throw new Error('it may be any of several');
  return one;
}

async function conversationBegun(sent: Sent, look: Look): Promise<Fields | undefined> {
  const begun = onlyOne(await newConversations(agentOf(sent), look));
  return begun && { conversation: begun, conversation_id: begun.id };
}

async function runBegun(sent: Sent, look: Look): Promise<Fields | undefined> {
  const run = onlyOne(await newRuns(agentOf(sent), look));
  return run && { ok: true, run_id: run.id, conversation_id: run.conversation_id };
}

async function agentMade({ fields }: Sent, look: Look): Promise<Fields | undefined> {
  const { answer, isNew } = await look(route`/api/agents/operations?limit=200`);
  return asRecords(answer.agents)
    .map(({ agent }) => asFields(agent))
    .find((agent) => plain(agent.name) === plain(fields.name) && isNew(agent));
}

async function taskMade(sent: Sent, look: Look): Promise<Fields | undefined> {
  const { answer, isNew } = await look(route`/api/agents/${agentOf(sent)}/tasks?status=active&limit=100`);
  return asRecords(answer.tasks).find(
    (task) => plain(task.title) === plain(sent.fields.title) && isNew(task),
  );
}

async function approvalDecided(sent: Sent, look: Look): Promise<Fields | undefined> {
  const id = part(sent, 4);
  const { waiting, isWhole } = await (sent.anyBusiness ? waitingAnywhere : approvalsHere)(look);
  if (waiting.some((one) => (one.id || one.approval_id) === id)) return undefined;
  if (!isWhole) throw new Error('it may wait all the same');
  return { id, status: part(sent, 5) === 'approve' ? 'approved' : 'rejected' };
}

async function approvalsHere(look: Look) {
  const most = 100;
  const { answer } = await look(route`/api/agents/approvals?status=pending&limit=${most}`);
  const waiting = asRecords(answer.approvals);
  return { waiting, isWhole: waiting.length < most };
}

async function waitingAnywhere(look: Look) {
  const { answer } = await look(route`/api/agents/businesses/overview`);
  const isWhole = asRecords(answer.businesses).every(({ unread }) => !unread);
  return { waiting: asRecords(answer.waiting), isWhole };
}

async function requestDecided(sent: Sent, look: Look): Promise<Fields | undefined> {
  const agent = agentOf(sent);
  const { answer } = await look(route`/api/agents/${agent}/action-requests`);
  const asked = asRecords(answer.requests).find(({ id }) => id === part(sent, 5));
  if (asked && (asked.status || 'pending') === 'pending') return undefined;
  const [run] = await newRuns(agent, look);
  return { continuation: { queued: run !== undefined, run_id: textOrJson(run?.id) } };
}
