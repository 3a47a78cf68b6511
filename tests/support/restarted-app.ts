// Drives an app that has restarted itself. It isn't a child of its driver and has no channel to it, so it connects back
// over a socket, which both ends use like Node's own channel.
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { lockHolder } from '../../app/src/shell/instance-lock.ts';

/** The socket lies beside the profile folder, whose path both the app and its driver know. */
const socketOf = (profile: string) => `${profile}.driver`;

/** Called in the app. If the app has restarted itself, connects it to the test that drove it before. */
export function callDriverBack(profile: string) {
  if (process.send) return;
  const socket = connect(socketOf(profile));
  passMessages(socket, process);
  socket.on('close', () => process.emit('disconnect'));
}

/** Calls `onRestarted` with the new process whenever this profile's app restarts itself. Returns a function to stop. */
export function awaitRestarts(profile: string, onRestarted: (child: ChildProcess) => void) {
  const server = createServer((socket) => {
    const child = new EventEmitter();
    passMessages(socket, child);
    socket.on('close', () => child.emit('exit', null));
    const holder = lockHolder(profile);
    const kill = (signal: NodeJS.Signals) =>
      void holder.then((id) => id && !socket.closed && process.kill(id, signal));
    onRestarted(Object.assign(child, { kill }) as unknown as ChildProcess);
  });
  server.listen(socketOf(profile)).unref();
  return () => void server.close();
}

function passMessages(socket: Socket, end: EventEmitter) {
  const send = (message: unknown) => socket.write(`${JSON.stringify(message)}\n`);
  Object.assign(end, { send, connected: true });
  createInterface(socket)
    .on('line', (line) => end.emit('message', JSON.parse(line)))
    .on('error', () => {}); // "close" reports a lost connection
  socket.on('error', () => {}).on('close', () => Object.assign(end, { connected: false }));
}

/** Ends the process that holds the profile's lock, by its id. */
export async function endHolderOf(profile: string) {
  const id = await lockHolder(profile);
  if (id) process.kill(id, 'SIGTERM');
  while (await lockHolder(profile)) await pause(50);
}
