/** Checks the address of a full installer and downloads it. The file gets its final name once its hash was checked. */
import { createHash } from 'node:crypto';
import { lstat, mkdir, open, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { answerInTime } from '../foundation/limited-body.ts';
import { receiveFile } from '../foundation/received-file.ts';
import { isDigest } from '../loader/update-verify.ts';

const MAX_INSTALLER_BYTES = 400 * 1024 * 1024;
const INSTALLER_PATH =
  /^\/downloads\/desktop\/(\d{1,6}\.\d{1,6}\.\d{1,6})\/(Zevovozo-Setup-\1-win-x64(?:-beta)?\.exe)$/;
const WRONG_SIZE = 'the installer is not the size the server named';

/** Throws unless this is the address of an installer on one of the publisher's `hosts` or on the platform. */
export function checkUrl(address: string, apiBase: string, hosts: string[]) {
  if (!URL.canParse(address)) throw new Error('no installer address');
  const { href, protocol, host, hostname, pathname, search, hash, username, password } = new URL(address);
  const isAllowed = hosts.includes(host) || (URL.canParse(apiBase) && new URL(apiBase).host === host);
  const isLocal = protocol === 'http:' && ['localhost', '127.0.0.1'].includes(hostname) && isAllowed;
  if (protocol !== 'https:' && !isLocal) throw new Error('the installer address is not https');
  if (!isAllowed) throw new Error('the installer is not on our server');
  const [, version, name] = INSTALLER_PATH.exec(pathname) ?? [];
  if (search || hash || username || password || !version || !name)
    throw new Error('unexpected installer address');
  return { url: href, version, name };
}

interface Download {
  url: string;
  name: string;
  sha256: string;
  /** The size in bytes; 0 if the platform didn't tell the size. */
  size: number;
  dir: string;
  onProgress(share: number): void;
  /** The longest wait for the next piece. */
  timeoutMs?: number;
}

/** Returns the file's path. Leaves nothing behind after a failure. */
export async function download(wanted: Download): Promise<string> {
  const sha256 = wanted.sha256.toLowerCase();
  if (!isDigest(sha256)) throw new Error('the server named no checksum for the installer');
  await makePrivateFolder(wanted.dir);
  const file = join(wanted.dir, wanted.name);
  const partial = `${file}.part`;
  await rm(partial, { force: true });
  try {
    const digest = await receive(wanted, partial);
    if (digest !== sha256) throw new Error('the installer checksum does not match');
    await rename(partial, file);
    return file;
  } catch (failure) {
    // a failure of `rm` is ignored, so that the first failure is reported
    await rm(partial, { force: true }).catch(() => {});
    throw failure;
  }
}

/** Makes the folder for the installer. It must be this user's alone, or somebody could replace the checked file. */
async function makePrivateFolder(dir: string) {
  await mkdir(dir, { recursive: true, mode: 0o700 });
  const folder = await lstat(dir);
  // on Windows each user has a temporary folder of their own, and file modes mean nothing
  const isOwn = !process.getuid || (folder.uid === process.getuid() && !(folder.mode & 0o077));
  if (!folder.isDirectory() || !isOwn) throw new Error('the download folder is open to other users');
}

/** Writes the installer into a new file and returns the digest. */
async function receive({ url, size, onProgress, timeoutMs = 60_000 }: Download, target: string) {
  const most = Math.min(size || Infinity, MAX_INSTALLER_BYTES);
  const answer = await answerInTime(
    (signal) => fetch(url, { redirect: 'error', signal }),
    undefined,
    timeoutMs,
  );
  const declared = Number(answer.headers.get('content-length'));
  const isOther = declared && (declared > most || (size && declared !== size));
  if (!answer.ok || isOther) {
    await answer.body?.cancel();
    throw new Error(answer.ok ? WRONG_SIZE : `download failed (${answer.status})`);
  }
  const total = size || declared;
  const hash = createHash('sha256');
  const received = await receiveFile(answer, await open(target, 'wx', 0o600), {
    most,
    tooLarge: 'the installer is larger than allowed',
    idleMs: timeoutMs,
    onBytes(piece, arrived) {
      hash.update(piece);
      if (total) onProgress(Math.min(arrived / total, 0.99));
    },
  });
  if (size && received !== size) throw new Error(WRONG_SIZE);
  return hash.digest('hex');
}
