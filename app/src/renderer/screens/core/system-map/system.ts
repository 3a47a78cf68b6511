// A business system is what agents have built to bring customers, such as a page, posts and a phone agent. The platform
// records its content, the state of its parts, and the customers who came in.
import { serverMs } from '../../../shared/platform-time.ts';
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../host/index.ts';

/** Parts of a system's record that are listed among the agents' results, such as its posts. */
export type SystemViewKind = 'posts' | 'call' | 'audience';

export const STAGES = ['new', 'contacted', 'interested', 'won', 'lost'] as const;
export type Stage = (typeof STAGES)[number];

export interface SystemRow {
  id: string;
  name: string;
}

export interface SystemPart {
  kind: string;
  status: string;
  handoff: string;
  title: string;
}

interface Post {
  image: string;
  caption: string;
  network: string;
}

export interface CustomerStep {
  kind: string;
  state: string;
  hasReplied: boolean;
  success: boolean;
  conversation: string;
  label: string;
  summary: string;
}

export interface Customer {
  id: string;
  name: string;
  phone: string;
  email: string;
  isTest: boolean;
  stage: Stage;
  steps: CustomerStep[];
  note: string;
  at: number;
}

interface AudienceDocument {
  title: string;
  lead: string;
  sections: { heading: string; items: { title: string; text: string }[] }[];
}

interface PhoneAgent {
  isReady: boolean;
  mayCall: boolean;
  name: string;
  answers: boolean;
  number: string;
  calls: number;
  callsFrom: string;
  greeting: string;
}

export interface BusinessSystem extends SystemRow {
  createdAt: number;
  parts: SystemPart[];
  customers: Customer[];
  posts: Post[];
  page: { url: string; keepsCustomers: boolean };
  mail?: { subject: string; later: string[]; sent: number };
  whatsapp?: { agent: string; isReady: boolean; number: string; sent: number };
  phone?: PhoneAgent;
  audience?: AudienceDocument;
}

const readRow = (entry: unknown): SystemRow => texts(entry, 'id', 'name');

/** Reads the list of systems from the platform's answer. Returns undefined if the answer holds no list. */
export const readSystems = (answer: unknown) =>
  Array.isArray(asRecord(answer).systems)
    ? listIn(answer, 'systems')
        .map(readRow)
        .filter(({ id }) => id)
    : undefined;

export function readSystem(answer: unknown): BusinessSystem | undefined {
  const system = asRecord(answer);
  const row = readRow(system);
  if (!row.id) return undefined;
  const site = asRecord(system.site);
  return {
    ...row,
    createdAt: serverMs(asText(system.created_at)),
    parts: asList(system.parts)
      .map(asRecord)
      .map(({ kind, status, delegation_id, title }) => ({
        kind: asText(kind),
        status: asText(status),
        handoff: asText(delegation_id),
        title: asText(title),
      })),
    customers: asList(system.customers).map(readCustomer),
    posts: asList(system.posts)
      .map(asRecord)
      .map(({ image_url, caption, platform }) => ({
        image: asText(image_url),
        caption: asText(caption),
        network: asText(platform),
      })),
    page: { url: asText(site.url), keepsCustomers: Boolean(site.entity) },
    mail: given(system.mail, ({ subject, later, sent }) => ({
      subject: asText(subject),
      later: asList(later).map((one) => asText(asRecord(one).subject)),
      sent: asNumber(sent),
    })),
    whatsapp: given(system.whatsapp, ({ agent_id, state, number, sent }) => ({
      agent: asText(agent_id),
      isReady: state === 'ready',
      number: asText(number),
      sent: asNumber(sent),
    })),
    phone: given(system.phone, (phone) => ({
      isReady: phone.state === 'ready',
      mayCall: phone.may_call !== false,
      name: asText(phone.agent_name),
      answers: phone.answers === true,
      number: asText(phone.number),
      calls: asNumber(phone.calls),
      callsFrom: asText(phone.calls_from),
      greeting: asText(phone.greeting),
    })),
    audience: given(system.audience, readAudience),
  };
}

const given = <Made>(value: unknown, read: (record: Record<string, unknown>) => Made) =>
  value ? read(asRecord(value)) : undefined;

function readCustomer(entry: unknown): Customer {
  const { test, stage, steps, at } = asRecord(entry);
  return {
    ...texts(entry, 'id', 'name', 'phone', 'email', 'note'),
    isTest: test === true,
    stage: STAGES.find((one) => one === stage) ?? 'new',
    steps: asList(steps)
      .map(asRecord)
      .map((step) => ({
        ...texts(step, 'kind', 'state', 'label', 'summary'),
        hasReplied: step.replied === true,
        success: step.success === true,
        conversation: asText(step.conversation_id),
      })),
    at: serverMs(asText(at)),
  };
}

const readAudience = ({ title, lead, sections }: Record<string, unknown>): AudienceDocument => ({
  title: asText(title),
  lead: asText(lead),
  sections: asList(sections)
    .map(asRecord)
    .map(({ heading, items }) => ({
      heading: asText(heading),
      items: asList(items)
        .map(asRecord)
        .map((item) => ({ title: asText(item.title), text: asText(item.text) })),
    })),
});

const OPEN = ['queued', 'pending', 'running', 'working', 'awaiting_approval', 'awaiting_user_input'];

export type PartState = 'working' | 'done' | 'failed' | 'waiting';

export function partState(part: Pick<SystemPart, 'status'> | undefined): PartState | undefined {
  if (!part) return undefined;
  if (OPEN.includes(part.status)) return 'working';
  return part.status === 'completed' ? 'done' : 'failed';
}

const TRIALS_OF_BUILDING_MS = 15 * 60_000;

/** Real customers come first, then test customers, except those test customers that were added during the building. */
export function shownCustomers({ customers, createdAt }: Pick<BusinessSystem, 'customers' | 'createdAt'>) {
  const people = customers.filter(({ isTest }) => !isTest);
  const trials = customers.filter(({ isTest, at }) => isTest && at - createdAt >= TRIALS_OF_BUILDING_MS);
  return { people, shown: [...people, ...trials] };
}

/** A phone number as people write it. */
export function writtenNumber(number: string): string {
  const digits = number.replace(/[^\d+]/g, '');
  if (digits.startsWith('+972')) {
    const national = `0${digits.slice(4)}`;
    const cuts = national.length === 9 ? [2, 5] : [3, 6];
    return [national.slice(0, cuts[0]), national.slice(cuts[0], cuts[1]), national.slice(cuts[1])].join('-');
  }
  return digits.replace(/^(\+1)(\d{3})(\d{3})(\d{4})$/, '$1 $2 $3 $4');
}

/** Removes the placeholders for names: "Welcome, {{first_name}}!" becomes "Welcome!". */
export const withoutNames = (subject: string) =>
  subject
    .replace(/\s*\{\{[^}]*\}\}/g, '')
    .replace(/^[\s,!:;–—-]+/, '')
    .replace(/\s+(?=[,!:;.?])/g, '')
    .replace(/\s*[,:;–—-]+(?=[!.?])/g, '')
    .replace(/[\s,:;–—-]+$/, '')
    .trim();

export function audienceText({ title, lead, sections }: AudienceDocument): string {
  const parts = sections.flatMap(({ heading, items }) => [
    heading,
    ...items.map((item) => [item.title, item.text].filter(Boolean).join('\n')),
  ]);
  return [title, lead, ...parts].filter(Boolean).join('\n\n');
}
