/** Files attached to messages of the live team. The page hands them to the main process when the owner chooses them. */
import { makeTurns } from '../foundation/turns.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { readData } from '../platform/client.ts';
import { abortable, request } from '../platform/request.ts';
import { readFile, type FileState } from '../shared/message-files.ts';
import { route } from '../shared/platform-path.ts';
import type { ShellPage } from '../shell/index.ts';

const READING_LIMIT = 240_000;

interface FileAnswer {
  /** The HTTP status; 0 if no answer came. */
  status: number;
  data?: unknown;
}

interface TeamFile {
  read: Promise<FileState>;
  end(state: FileState): void;
  isHere?: boolean;
  /** Whether the owner has sent a message with this file. The platform then gets the file even after `dropFiles`. */
  isSent?: boolean;
  answer?: FileAnswer;
}

interface GivenFile {
  business: string;
  agentId: string;
  name: string;
  /** The finished body of the upload to the platform. `type` is the body's content type. */
  bytes: Uint8Array<ArrayBuffer>;
  type: string;
}

const files = new Map<string, TeamFile>();
const turns = makeTurns();

/** Creates the entry if needed, since a message may refer to a file before its upload has arrived. */
function fileOf(id: string): TeamFile {
  const known = files.get(id);
  if (known) return known;
  let end = (_state: FileState) => {};
  const read = new Promise<FileState>((resolve) => (end = resolve));
  const file: TeamFile = { read, end };
  files.set(id, file);
  return file;
}

/** Resolves when the platform has read the file. Call it only for a message that is being sent. */
export function readingOf(id: string): Promise<FileState> {
  const file = fileOf(id);
  file.isSent = true;
  return file.read;
}

/** The platform's answer to the upload of a file. Waits until it has come. */
export async function answerOfFile(id: string): Promise<FileAnswer> {
  const file = files.get(id);
  await file?.read;
  return file?.answer ?? { status: 0 };
}

/** Forgets a file that the owner has removed. If the platform hasn't begun to read the file, the file is never sent. */
export const dropFile = (id: string) => void files.delete(id);

let page: ShellPage | undefined;

/** Forgets all files when this page is closed or reloaded. */
export function endFilesOf(there: ShellPage) {
  if (page !== there) for (const event of ['loading', 'gone'] as const) there.on(event, dropFiles);
  page = there;
}

/** Forgets all files. The platform still reads those of sent messages, if the main process has them already. */
export function dropFiles() {
  for (const file of files.values()) if (!file.isHere) file.end('lost');
  files.clear();
}

/** Lets the platform read a file. For each agent only one file is read at a time. */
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
