import { mkdtempSync, renameSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { claimInstance } from './instance-lock.ts';

/** Leaves a socket behind like a launch that was killed. */
async function leaveSocketBehind(path: string) {
  const killed = createServer();
  await new Promise<void>((listening) => killed.listen(path, listening));
  renameSync(path, `${path}.kept`);
  await new Promise((closed) => killed.close(closed));
  renameSync(`${path}.kept`, path);
  await pause(20); // the next socket must have a later time, and file times aren't exact
}

test('of two launches at once, as by a double click, one runs and hears of the other, also after a killed one', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'lock-'));
  await leaveSocketBehind(join(profile, 'instance'));
  const told: string[][] = [];
  const launches = await Promise.all(
    ['--hidden', 'click'].map((word) => claimInstance(profile, [word], (args) => told.push(args))),
  );
  onTestFinished(() => launches.forEach((release) => release?.()));
  expect(launches.filter(Boolean)).toHaveLength(1);
  await expect.poll(() => told).toEqual([launches[0] ? ['click'] : ['--hidden']]);

  expect(await claimInstance(profile, [], () => {})).toBeNull();
});
