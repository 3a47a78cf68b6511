// Runs the app's start and end in separate processes, with a fake browser.
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { lockHolder } from './instance-lock.ts';

test('a launch that comes while the app ends is started once it has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'app-'));
  const log = join(folder, 'log');
  const program = join(folder, 'app.mjs');
  const here = (file: string) => JSON.stringify(new URL(file, import.meta.url).href);
  writeFileSync(log, '');
  writeFileSync(
    program,
    `import { appendFileSync } from 'node:fs';
    await import(${here('../../../tools/typescript.mjs')});
    const { makeApp } = await import(${here('app.ts')});
    const note = (...words) => appendFileSync(${JSON.stringify(log)}, words.join(' ') + '\\n');
    const { app } = makeApp({
      name: 'practice',
      buildFolder: '',
      start: async () => ({ version: '' }),
      closeWindows: () => true,
      stop: () => (note('ending'), new Promise((ended) => process.stdin.once('data', ended).once('end', ended))),
    });
    app.moveProfile(${JSON.stringify(folder)});
    app.on('second-launch', (args) => note('shown', ...args));
    if (!(await app.claimInstance())) process.exit();
    note('started', ...process.argv.slice(2));
    setInterval(() => {}, 1000);`,
  );
  const lines = () => readFileSync(log, 'utf8').split('\n').slice(0, -1);
  const launch = (...args: string[]) => promisify(execFile)(process.execPath, [program, ...args]);
  onTestFinished(async () => {
    const holder = await lockHolder(folder);
    if (holder) process.kill(holder, 'SIGTERM');
    await expect.poll(() => lockHolder(folder)).toBe(null);
    rmSync(folder, { recursive: true });
  });

  const first = spawn(process.execPath, [program, 'first']);
  await expect.poll(lines).toEqual(['started first']);
  await launch('early');
  first.kill('SIGTERM');
  await expect.poll(lines).toEqual(['started first', 'shown early', 'ending']);
  await launch('late');
  first.stdin.write('ended');
  await once(first, 'exit');
  await expect.poll(() => lines().slice(3)).toEqual(['started late']);
});
