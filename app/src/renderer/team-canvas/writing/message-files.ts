// The files that wait beside an agent's next message. The platform reads each into words, and those go with the message.
// Every box that is open on the agent shows the same files.
import { listeners } from '../../shared/listeners.ts';
import { fieldsOf } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { DEMO } from '../page/environment.ts';
import { api, HttpError } from '../page/platform-access.ts';
import { enc, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import type { FileKind } from './message-blocks.ts';

export interface FileRecord {
  id: string;
  name: string;
  kind: FileKind;
  /** It is being read, or waits for its turn. */
  busy: boolean;
  /** What went wrong; empty when nothing did. */
  bad: string;
  text: string;
  /** What is spoken in it. */
  said: string;
  /** The platform's own name for a picture, which its tools can open for some hours. */
  ref: string;
  /** Of a small picture on this page. */
  url: string;
  at: number;
  /** It travels with a message that isn't accepted yet. */
  going: boolean;
}

const MOST = 6;
const LARGEST = 25 * 1024 * 1024;

const files = new Map<string, FileRecord[]>();
/** By agent: the end of its line of readings. It never fails. */
const readings = new Map<string, Promise<unknown>>();
let made = 0;

/** Another file waits beside an agent's message, or one of them has changed. */
export const filesChanged = listeners<string>();
/** A file was read, or couldn't be. */
export const fileRead = listeners<{ agentId: string; file: FileRecord }>();

const attList = (agentId: string) => files.get(agentId) ?? [];
export const attWaiting = (agentId: string) => attList(agentId).filter(({ going }) => !going);
export const attBusy = (agentId: string) => attWaiting(agentId).some(({ busy }) => busy);
export const attUsable = (agentId: string) => attWaiting(agentId).filter(({ busy, bad }) => !busy && !bad);

/** The readings that are on their way now. */
export const readingsOf = (agentId: string) => readings.get(agentId) ?? Promise.resolve();

function keep(agentId: string, list: FileRecord[]) {
  if (list.length) files.set(agentId, list);
  else files.delete(agentId);
  filesChanged.tell(agentId);
}

/** `caption` is what the owner has written beside them. */
export function attAdd(agentId: string, added: Iterable<unknown>, caption = '') {
  if (!S.byId.has(agentId) || DEMO) return;
  const list = [...attList(agentId)];
  for (const file of added) {
    if (!(file instanceof File)) continue;
    if (list.filter(({ going }) => !going).length >= MOST) {
      toast(t('att_max', { n: MOST }));
      break;
    }
    const record = newRecord(file);
    list.push(record);
    if (file.size > LARGEST) Object.assign(record, { busy: false, bad: t('att_big') });
    else {
      const reading = readingsOf(agentId).then(() => attRead(agentId, record, file, caption));
      readings.set(agentId, reading.catch(reportError));
    }
  }
  keep(agentId, list);
}

function newRecord(file: File): FileRecord {
  const kind = /^(image|video)\//.exec(file.type)?.[1] as FileKind | undefined;
  return {
    id: `f${++made}`,
    name: str(file.name) || t('att_file'),
    kind: kind ?? 'file',
    busy: true,
    bad: '',
    text: '',
    said: '',
    ref: '',
    url: kind === 'image' ? URL.createObjectURL(file) : '',
    at: Date.now(),
    going: false,
  };
}

async function attRead(agentId: string, record: FileRecord, file: File, caption: string) {
  if (!attList(agentId).includes(record)) return; // taken back before its turn
  const form = new FormData();
  form.append('file', file, record.name);
  form.append('caption', str(caption).slice(0, 4000));
  form.append('purpose', 'message');
  try {
    Object.assign(record, heard(await readByPlatform(agentId, form, 240_000), record), {
      busy: false,
      at: Date.now(),
    });
  } catch (failure) {
    const isLarge = failure instanceof HttpError && failure.status === 413;
    Object.assign(record, { busy: false, bad: t(isLarge ? 'att_big' : 'att_fail') });
  }
  filesChanged.tell(agentId);
  fileRead.tell({ agentId, file: record });
}

export const readByPlatform = (agentId: string, body: FormData, timeout: number) =>
  api(`/api/agents/${enc(agentId)}/attach`, { method: 'ASK', body, timeout, lane: 'long' });

function heard(data: unknown, { name }: FileRecord): Partial<FileRecord> {
  const answer = fieldsOf(data);
  const text = typeof answer.text === 'string' ? answer.text : '';
  if (!text.trim()) throw new HttpError(0);
  const kind = answer.kind === 'image' || answer.kind === 'video' ? answer.kind : 'file';
  return {
    kind,
    text,
    name: str(answer.filename) || name,
    said: 'transcript' in answer ? str(answer.transcript) : answer.kind === 'audio' ? text.trim() : '',
    ref: kind === 'image' && typeof answer.image_ref === 'string' ? answer.image_ref : '',
  };
}

function letGo(agentId: string, gone: FileRecord[]) {
  if (!gone.length) return;
  for (const { url } of gone) if (url) URL.revokeObjectURL(url);
  keep(
    agentId,
    attList(agentId).filter((record) => !gone.includes(record)),
  );
}

/** The owner takes a file back. */
export const attDrop = (agentId: string, record: FileRecord) => letGo(agentId, [record]);

/** The message that carried them was accepted. */
export const attSent = letGo;

/** They leave the box with a message, or come back to it. */
export function attGoing(agentId: string, records: FileRecord[], going: boolean) {
  if (!records.length) return;
  for (const record of records) record.going = going;
  filesChanged.tell(agentId);
}

/** There was nothing to send. */
export function attNothing(agentId: string) {
  if (attWaiting(agentId).some(({ bad }) => bad)) toast(t('att_fail'));
}
