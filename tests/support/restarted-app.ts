// An app that restarts itself is nobody's child, and has no channel to its driver. It calls back at a socket instead, and
// both ends pretend that this is Node's own channel.
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { lockHolder } from '../../app/src/shell/instance-lock.ts';

/** Beside the profile, which both ends know. */
const socketOf = (profile: string) => `${profile}.driver`;

/** In the app. Does nothing in one that was started by its driver. */
export function callDriverBack(profile: string) {
  if (process.send) return;
  const socket = connect(socketOf(profile));
  passMessages(socket, process);
  socket.on('close', () => process.emit('disconnect'));
}

/** `onRestarted` gets each app that this profile's app has started in its own place. Answers what stops listening. */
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
    .on('error', () => {}); // the other end has gone, which "close" tells
  socket.on('error', () => {}).on('close', () => Object.assign(end, { connected: false }));
}

/** Ends whatever has the profile, by its id. */
export async function endHolderOf(profile: string) {
  const id = await lockHolder(profile);
  if (id) process.kill(id, 'SIGTERM');
  while (await lockHolder(profile)) await pause(50);
}
