// A second launch on the same profile finds the first by a local socket in the profile folder.
import { mkdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sha256 } from '../foundation/file-digest.ts';

/** More than launches can get in each other's way. Only where no socket can be made are they used up. */
const MOST_ATTEMPTS = 10;

/**
 * Resolves with a function that gives the profile free again, or with null when its app runs already: that one has then
 * been told the arguments of this launch.
 */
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
  // whoever was faster is told too, for a start at login shows no window by itself
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    if (await listen()) return () => void server.close();
    const found = madeAt(path);
    if (await handOver(path, args)) return null;
    // Left behind by a launch that was killed. A double click starts two, and the other may have taken its place by now.
    if (madeAt(path) === found) rmSync(path, { force: true });
    else await pause(20); // until that one listens
  }
  return null;
}

/** The id of the process that has the profile, or null. Asking is no second launch. */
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
  return path.length < 100 ? path : join(tmpdir(), `zevovozo-${process.getuid?.()}-${mark}`); // sockets have short names
}

/** On Windows nothing is left behind, and a look at the pipe would count as a launch. */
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
