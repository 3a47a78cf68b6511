// Files attached to the next message to an agent. The platform turns each file into text, which is sent with the
// message. All text boxes for this agent show the same files.
import { readFile, type FileKind, type ReadFile } from '../../../shared/message-files.ts';
import { listeners } from '../../shared/listeners.ts';
import { S } from '../live-model/store.ts';
import { isHandedOver } from '../missions/hand-over.ts';
import { DEMO } from '../page/environment.ts';
import { answerIn, api, HttpError, inLane } from '../page/platform-access.ts';
import { enc, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';

export interface FileRecord extends ReadFile {
  id: string;
  /** True while the file is being read, or waits for its turn. */
  busy: boolean;
  /** The error to show; empty if there is none. */
  bad: string;
  /** Object URL of a small preview. */
  url: string;
  /** True if the file belongs to a message that was sent but isn't accepted yet. */
  going: boolean;
}

const MOST = 6;
const LARGEST = 25 * 1024 * 1024;
const READING_LIMIT = 240_000;

const files = new Map<string, FileRecord[]>();
/**
 * Maps each agent's id to a promise that is fulfilled when the files for this agent have been read. It never rejects.
 */
const readings = new Map<string, Promise<unknown>>();

/** Tells that the files of the next message to an agent have changed. */
export const filesChanged = listeners<string>();
/** Tells that a file was read, or couldn't be read. */
export const fileRead = listeners<{ agentId: string; file: FileRecord }>();

const attList = (agentId: string) => files.get(agentId) ?? [];
export const attWaiting = (agentId: string) => attList(agentId).filter(({ going }) => !going);
export const attBusy = (agentId: string) => attWaiting(agentId).some(({ busy }) => busy);
export const attUsable = (agentId: string) => attWaiting(agentId).filter(({ busy, bad }) => !busy && !bad);

/** Settles when all files added so far have been read. */
export const readingsOf = (agentId: string) => readings.get(agentId) ?? Promise.resolve();

function keep(agentId: string, list: FileRecord[]) {
  if (list.length) files.set(agentId, list);
  else files.delete(agentId);
  filesChanged.tell(agentId);
}

/** Adds files to the next message to an agent. `caption` is what the owner has written so far. */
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
      const before = readingsOf(agentId);
      // in the desktop app the main process queues the files; on the platform's website they wait here for earlier ones
      const reading = isHandedOver()
        ? Promise.all([before, attRead(agentId, record, file, caption)])
        : before.then(() => (isThere(agentId, record) ? attRead(agentId, record, file, caption) : undefined));
      readings.set(agentId, reading.catch(reportError));
    }
  }
  keep(agentId, list);
}

function newRecord(file: File): FileRecord {
  const kind = /^(image|video)\//.exec(file.type)?.[1] as FileKind | undefined;
  return {
    id: crypto.randomUUID(),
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

/** Whether a file is still attached. The owner may have removed it before it could be read. */
const isThere = (agentId: string, record: FileRecord) => attList(agentId).includes(record);

async function attRead(agentId: string, record: FileRecord, file: File, caption: string) {
  const form = new FormData();
  form.append('file', file, record.name);
  form.append('caption', str(caption).slice(0, 4000));
  form.append('purpose', 'message');
  try {
    const answer = await (isHandedOver()
      ? readByApp(agentId, record, form)
      : readByPlatform(agentId, form, READING_LIMIT));
    const read = readFile(answer, record.name);
    if (!read) throw new HttpError(0);
    Object.assign(record, read, { busy: false });
  } catch (failure) {
    const isLarge = failure instanceof HttpError && failure.status === 413;
    Object.assign(record, { busy: false, bad: t(isLarge ? 'att_big' : 'att_fail') });
  }
  filesChanged.tell(agentId);
  fileRead.tell({ agentId, file: record });
}

export const readByPlatform = (agentId: string, body: FormData, timeout: number) =>
  api(`/api/agents/${enc(agentId)}/attach`, { method: 'ASK', body, timeout, lane: 'long' });

const placeInApp = ({ id }: FileRecord) => `/agents-live/files/${id}`;

/**
 * Hands a file to the app's main process, which lets the platform turn it into text. A message that is being sent thus
 * gets this text even if this page ends.
 */
async function readByApp(agentId: string, record: FileRecord, body: FormData): Promise<unknown> {
  const place = placeInApp(record);
  const given = `${place}?agent=${enc(agentId)}&name=${enc(record.name)}`;
  await inLane('send', () => fetch(given, { method: 'POST', body }));
  return answerIn(await inLane('long', async () => (await fetch(place)).json()));
}

function letGo(agentId: string, gone: FileRecord[]) {
  if (!gone.length) return;
  for (const { url } of gone) if (url) URL.revokeObjectURL(url);
  keep(
    agentId,
    attList(agentId).filter((record) => !gone.includes(record)),
  );
}

/** Removes a file that the owner doesn't want to send. */
export function attDrop(agentId: string, record: FileRecord) {
  letGo(agentId, [record]);
  if (isHandedOver()) void fetch(placeInApp(record), { method: 'DELETE' }).catch(() => {});
}

/** Removes an accepted message's files from the text box. */
export const attSent = letGo;

/** Restores the files of a message that was sent before this page was loaded and that didn't arrive. */
export function attBack(agentId: string, read: ReadFile[]) {
  const back = read.map((file) => ({
    ...file,
    ...{ id: crypto.randomUUID(), busy: false, bad: '', url: '', going: false },
  }));
  if (back.length) keep(agentId, [...attList(agentId), ...back]);
}

/** Marks the files as being sent with a message or, if `going` is false, as back in the text box. */
export function attGoing(agentId: string, records: FileRecord[], going: boolean) {
  if (!records.length) return;
  for (const record of records) record.going = going;
  filesChanged.tell(agentId);
}

/** Tells the owner if nothing could be sent because a file failed. */
export function attNothing(agentId: string) {
  if (attWaiting(agentId).some(({ bad }) => bad)) toast(t('att_fail'));
}
