/**
 * Files that go with a message of the live team. The page hands them over whole when they are chosen, so that a message
 * that has left gets them whether or not the page is still there.
 */
import { makeTurns } from '../foundation/turns.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { readData } from '../platform/client.ts';
import { abortable, request } from '../platform/request.ts';
import { readFile, type FileState } from '../shared/message-files.ts';
import { route } from '../shared/platform-path.ts';
import type { ShellPage } from '../shell/index.ts';

const READING_LIMIT = 240_000;

export interface FileAnswer {
  /** 0 without an answer. */
  status: number;
  data?: unknown;
}

interface TeamFile {
  read: Promise<FileState>;
  end(state: FileState): void;
  isHere?: boolean;
  /** A message that has left names it. */
  isSent?: boolean;
  answer?: FileAnswer;
}

export interface GivenFile {
  business: string;
  agentId: string;
  name: string;
  /** The form that the platform wants, with its type. */
  bytes: Uint8Array<ArrayBuffer>;
  type: string;
}

const files = new Map<string, TeamFile>();
const turns = makeTurns();

/** A message may name it before it has arrived. */
function fileOf(id: string): TeamFile {
  const known = files.get(id);
  if (known) return known;
  let end = (_state: FileState) => {};
  const read = new Promise<FileState>((resolve) => (end = resolve));
  const file: TeamFile = { read, end };
  files.set(id, file);
  return file;
}

export function readingOf(id: string): Promise<FileState> {
  const file = fileOf(id);
  file.isSent = true;
  return file.read;
}

/** What the platform says of it, once it does. */
export async function answerOfFile(id: string): Promise<FileAnswer> {
  const file = files.get(id);
  await file?.read;
  return file?.answer ?? { status: 0 };
}

/** The owner has taken it back. One whose turn hasn't come isn't read. */
export const dropFile = (id: string) => void files.delete(id);

let page: ShellPage | undefined;

/** They end with this page. */
export function endFilesOf(there: ShellPage) {
  if (page !== there) for (const event of ['loading', 'gone'] as const) there.on(event, dropFiles);
  page = there;
}

/** What a message that has left names is read all the same. */
export function dropFiles() {
  for (const file of files.values()) if (!file.isHere) file.end('lost');
  files.clear();
}

/** An agent's files are read one after the other. */
export async function readTeamFile(id: string, given: GivenFile): Promise<void> {
  const file = fileOf(id);
  file.isHere = true;
  const answer = await turns
    .take([`${given.business} ${given.agentId}`], async () => {
      if (files.get(id) === file || file.isSent) return readByPlatform(given);
      throw new Error('nobody wants it any more');
    })
    .catch((): FileAnswer => ({ status: 0 }));
  file.answer = answer;
  file.end((answer.status === 200 && readFile(answer.data, given.name)) || 'failed');
}

const readByPlatform = ({ business, agentId, bytes, type }: GivenFile) =>
  withBusiness(business, () =>
    abortable({ timeoutMs: READING_LIMIT }, async (signal) => {
      const path = route`/api/agents/${agentId}/attach`;
      const headers = { 'content-type': type };
      const answer = await request(path, { method: 'ASK', headers, body: bytes, signal });
      return { status: answer.status, data: await readData(answer) };
    }),
  );
