// Allows only one running app for each profile, by a local socket. A second launch sends its arguments to the first.
import { mkdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';

/** A launch tries at most this many times to get the lock: enough for several launches at once. */
const MOST_ATTEMPTS = 10;

/** Takes the lock and returns a function to release it. If the app is running, sends it `args` and returns null. */
export async function claimInstance(
  profile: string,
  args: string[],
  onSecondLaunch: (args: string[]) => void,
): Promise<(() => void) | null> {
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  const path = socketPath(profile);
  const server = createServer((socket) => {
    let text = '';
    socket.on('error', () => {});
    socket.on('data', (part) => (text += String(part)));
    socket.on('end', () => text && onSecondLaunch(readArguments(text)));
    socket.write(String(process.pid));
  });
  server.unref();
  const listen = () =>
    new Promise<boolean>((resolve) => {
      server.once('error', () => resolve(false));
      server.listen(path, () => resolve(true));
    });
  // if two launches begin at once, the second one tries until it has handed over its arguments: the first one may be a
  // start at login, which only opens a window when it is asked
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    if (await listen()) return () => void server.close();
    const found = madeAt(path);
    if (await handOver(path, args)) return null;
    // the socket of a killed launch is removed, unless another launch has replaced it meanwhile
    if (madeAt(path) === found) rmSync(path, { force: true });
    else await pause(20); // waits until the other launch listens
  }
  return null;
}

/** The id of the process that has the lock, or null. Asking for the id doesn't count as a second launch. */
export function lockHolder(profile: string): Promise<number | null> {
  return new Promise((resolve) => {
    const socket = connect(socketPath(profile), () => socket.end());
    socket.on('data', (id) => resolve(Number(String(id))));
    socket.on('close', () => resolve(null));
    socket.on('error', () => {});
  });
}

function socketPath(profile: string) {
  const mark = sha256(profile).slice(0, 16);
  if (process.platform === 'win32') return `\\\\.\\pipe\\zevovozo-${mark}`;
  const path = join(profile, 'instance');
  // the system limits the length of a socket's path
  return path.length < 100 ? path : join(tmpdir(), `zevovozo-${process.getuid?.()}-${mark}`);
}

/** When the socket's file was made; undefined if there is none, as on Windows, where pipes end with their process. */
const madeAt = (path: string) =>
  process.platform === 'win32' ? undefined : statSync(path, { bigint: true, throwIfNoEntry: false })?.ctimeNs;

function handOver(path: string, args: string[]) {
  return new Promise<boolean>((resolve) => {
    const socket = connect(path, () => socket.end(JSON.stringify(args)));
    socket.on('close', (failed) => resolve(!failed)).resume();
    socket.on('error', () => {});
  });
}

function readArguments(text: string): string[] {
  try {
    const args: unknown = JSON.parse(text);
    return Array.isArray(args) ? args.map(String) : [];
  } catch {
    return [];
  }
}
