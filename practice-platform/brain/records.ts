// The records of a Business Brain (a library of notebooks). Whether a source is being processed is computed from the
// time alone.
import { createHash, randomUUID } from 'node:crypto';
import { timeAt, timeNow } from '../server/routes.ts';
import { maskByPolicy, type Policy } from './masks.ts';
import { textOfFile } from './texts.ts';

export interface Source {
  id: string;
  name: string;
  filename: string;
  type: string;
  size: number;
  digest: string;
  uploadedAt: string;
  /** The text that is read, searched and quoted. */
  text: string;
  /** The text before it was masked. */
  original?: string;
  /** When processing began and when it ends. Nothing else changes the source's status. */
  begunAt: number;
  doneAt: number;
  /** Why processing fails; missing if it succeeds. */
  failure?: string;
  tries: number;
}

interface Message {
  role: string;
  content: string;
  references?: object[];
}

export interface Session {
  id: string;
  title: string;
  at: string;
  messages: Message[];
}

export interface Notebook {
  id: string;
  title: string;
  description: string;
  folder_id: string | null;
  created_at: string;
  sources: Source[];
  notes: { id: string; content: string }[];
  sessions: Session[];
  logs: object[];
  policy: Policy;
}

export interface Folder {
  id: string;
  name: string;
  parent_id: string | null;
}

interface Binned {
  batch_id: string;
  kind: 'folder' | 'notebook';
  name: string;
  notebooks: Notebook[];
  folders: Folder[];
}

export interface AccessEntry {
  actor_type: 'user' | 'app' | 'agent';
  actor_label: string;
  action: string;
  notebook_id: string;
  notebook_title: string;
  target?: string;
  detail?: string;
  model?: string;
  cost_usd?: number;
  created_at: string;
}

export interface InboundWebhook {
  id: string;
  name: string;
  token: string;
  enabled: boolean;
  target_mode: 'notebook' | 'create';
  notebook_id: string | null;
  new_notebook_title: string | null;
  call_count: number;
}

export interface Brain {
  notebooks: Notebook[];
  folders: Folder[];
  bin: Binned[];
  access: AccessEntry[];
  webhooks: InboundWebhook[];
}

const QUEUED_MS = 700;
const WORK_MS = 2500;
const OVERVIEW_MS = 1500;

export const madeNotebook = (title: string, folder_id: string | null = null): Notebook => ({
  id: `notebook-${randomUUID()}`,
  title,
  description: '',
  folder_id,
  created_at: timeNow(),
  sources: [],
  notes: [],
  sessions: [],
  logs: [],
  policy: { enabled: false, mode: 'recommend', instructions: '', keep_original: true, min_confidence: 0.75 },
});

export function statusOf({ begunAt, doneAt, failure, tries }: Source): string {
  const now = Date.now();
  if (now < begunAt + QUEUED_MS && now < doneAt) return tries > 1 ? 'retrying' : 'queued';
  if (now < doneAt) return 'processing';
  return failure ? 'failed' : 'ready';
}

export const readySources = ({ sources }: Notebook) => sources.filter((one) => statusOf(one) === 'ready');

/** Whether the notebook's overview is being written. This begins anew whenever its sources change. */
export const isOverviewBusy = ({ sources }: Notebook) =>
  sources.some(({ doneAt }) => Date.now() < doneAt + OVERVIEW_MS);

export function beginWork(source: Source) {
  source.begunAt = Date.now();
  source.doneAt = source.begunAt + WORK_MS;
  source.tries++;
}

/** A file with "broken" in its name fails at the first try. */
export function addSource(
  { sources, policy }: Notebook,
  name: string,
  type: string,
  bytes: Uint8Array,
): Source {
  const text = textOfFile(name, type, bytes);
  const masked = policy.enabled ? maskByPolicy(text, policy) : text;
  const source: Source = {
    id: `source-${randomUUID()}`,
    name,
    filename: name,
    type: /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? 'txt',
    size: bytes.length,
    digest: digestOf(bytes),
    uploadedAt: timeAt(Date.now()),
    text: masked,
    original: masked !== text && policy.keep_original ? text : undefined,
    begunAt: 0,
    doneAt: 0,
    failure: /broken/i.test(name) ? 'The file ended in the middle of a page.' : undefined,
    tries: 0,
  };
  beginWork(source);
  sources.push(source);
  return source;
}

export const digestOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
