// A wait with a deadline for helpers that also serve pictures and benches, where `expect.poll` doesn't work.
import { setTimeout as pause } from 'node:timers/promises';

export async function until(what: string, isSo: () => unknown, withinMs = 20_000) {
  const deadline = Date.now() + withinMs;
  while (!(await isSo())) {
    if (Date.now() > deadline) throw new Error(`Waited ${withinMs} ms in vain for ${what}`);
    await pause(50);
  }
}
