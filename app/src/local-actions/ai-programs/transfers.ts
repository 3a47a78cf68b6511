/** Downloads a job's input files into its work folder, and uploads the files that the job made. */
import { open, readFile, rm, stat } from 'node:fs/promises';
import { basename, extname, join, parse } from 'node:path';
import { errorCode } from '../../foundation/file-errors.ts';
import { fittingName } from '../../foundation/fitting-name.ts';
import { answerInTime } from '../../foundation/limited-body.ts';
import { numberedName } from '../../foundation/numbered-name.ts';
import { asFields, asList, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { receiveFile } from '../../foundation/received-file.ts';
import { fileGuard } from '../../permissions/guarded-files.ts';
import { apiUpload } from '../../platform/client.ts';
import { isPlatformAddress, request, requestOutside } from '../../platform/request.ts';
import { cut } from '../../shared/cut.ts';
import { messageOf } from '../../shared/error-mark.ts';
import { isAccountFile } from '../../shared/platform-path.ts';
import { decoded } from '../../shared/web-address.ts';
import { checkStaysOutside, outsideOnly } from '../executors/download.ts';
import { isStarted } from '../started-files.ts';
import { safeName } from './work-folders.ts';

interface JobInput {
  url: string;
  /** The file's name as the agent wants it; empty if the agent gave none. */
  name: string;
}

const MOST_INPUTS = 12;
const LARGEST_INPUT = 500 * 1024 * 1024;
const LARGEST_UPLOAD = 300 * 1024 * 1024;

const office = 'application/vnd.openxmlformats-officedocument';
const UPLOAD_TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.pdf': 'application/pdf',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.html': 'text/html',
  '.csv': 'text/csv',
  '.json': 'application/json',
  '.zip': 'application/zip',
  '.docx': `${office}.wordprocessingml.document`,
  '.xlsx': `${office}.spreadsheetml.sheet`,
  '.pptx': `${office}.presentationml.presentation`,
  '.srt': 'text/plain',
  '.svg': 'image/svg+xml',
};

export function inputsOf(payload: Fields): JobInput[] {
  return asList(payload.inputs)
    .slice(0, MOST_INPUTS)
    .map((item) => (typeof item === 'string' ? { url: item } : asFields(item)))
    .map(({ url, name }) => ({ url: textOrJson(url), name: textOrJson(name) }));
}

/** Downloads an input file and returns its name. Never replaces a file, and leaves nothing if it fails. */
export async function fetchAgentInput(input: JobInput, cwd: string, stopped: AbortSignal): Promise<string> {
  const { url } = input;
  const path = platformPath(url);
  if (!path && !(/^https:\/\//i.test(url) && URL.canParse(url)))
    throw new Error(`input ${cut(url, 120)} is neither a platform file nor an https address`);
  try {
    if (!path) await checkStaysOutside(url);
    const ask = (signal: AbortSignal) =>
      path ? request(path, { signal, follow: false }) : requestOutside(url, { signal, ...outsideOnly });
    const answer = await answerInTime(ask, stopped);
    if (!answer.ok) {
      await answer.body?.cancel();
      throw new Error(`HTTP ${answer.status}`);
    }
    const { name, file } = await createFreely(cwd, await harmlessName(cwd, fileNameOf(input)));
    try {
      await receiveFile(answer, file, { most: LARGEST_INPUT, tooLarge: 'larger than 500 MB' });
      return name;
    } catch (failure) {
      await rm(join(cwd, name), { force: true });
      throw failure;
    }
  } catch (failure) {
    stopped.throwIfAborted();
    throw new Error(`could not fetch ${path || new URL(url).host}: ${messageOf(failure)}`, {
      cause: failure,
    });
  }
}

export async function uploadAgentFile(file: string, agentId: string, signal: AbortSignal) {
  const type = UPLOAD_TYPES[extname(file).toLowerCase()];
  if (!type) return { skipped: 'this kind of file is not sent to the platform; it stays on this computer' };
  if ((await stat(file)).size > LARGEST_UPLOAD)
    return { skipped: 'larger than 300 MB; it stays on this computer' };
  const { download_url, document_attachment } = await apiUpload<Fields>(
    '/api/desktop/files/upload',
    basename(file),
    await readFile(file),
    type,
    { agent_id: agentId, title: parse(file).name },
    { signal },
  );
  return { download_url: textOrJson(download_url), ...(document_attachment ? { document_attachment } : {}) };
}

/** The path of an address that names one of the account's files, else empty. */
function platformPath(address: string): string {
  const path = isPlatformAddress(address) ? address.replace(/^https?:\/\/[^/]*/i, '') : address;
  return isAccountFile(path) ? path : '';
}

function fileNameOf({ url, name }: JobInput): string {
  const wanted = safeName(name || decoded(url.replace(/\?.*/s, '').replace(/.*\//s, '')), 120);
  return /^\.{0,2}$/.test(wanted) ? 'file' : fittingName(wanted, ' (9999).txt'.length);
}

/**
 * Adds ".txt" to a name such as "Makefile" or "CLAUDE.md". Programs follow the instructions in such files, but the
 * owner has allowed only the job.
 */
async function harmlessName(folder: string, wanted: string): Promise<string> {
  const place = join(folder, wanted);
  const isRun = fileGuard([folder], 'write')(place) === 'commands' || (await isStarted(place));
  return isRun ? `${wanted.replace(/^\.+/, '')}.txt` : wanted;
}

async function createFreely(folder: string, wanted: string) {
  for (let count = 1; ; count++) {
    const name = numberedName(wanted, count);
    try {
      return { name, file: await open(join(folder, name), 'wx') };
    } catch (failure) {
      if (errorCode(failure) !== 'EEXIST') throw failure;
    }
  }
}
