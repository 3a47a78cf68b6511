import { expect, onTestFinished, test } from 'vitest';
import { stillRunning } from '../../../tests/support/processes.ts';
import { startCommandLine } from './process-tree.ts';

/** Starts the command. Resolves once it has printed its first line. */
async function start(command: string) {
  let printed = '';
  const tree = startCommandLine(command, { graceMs: 100, onOutput: (text) => (printed += text) });
  await expect.poll(() => printed).toContain('\n');
  return { ...tree, printed };
}

test('processes that ignore the request to end are ended by force', async () => {
  const { killTree, ended, printed } = await start(`trap '' TERM; sleep 300 & echo $! $$; wait`);
  killTree();
  expect(await ended).toEqual({ exitCode: -1 });
  await expect.poll(() => stillRunning(printed)).toEqual([]);
});

test.runIf(process.platform === 'linux')('one that left the group does not hold the end up', async () => {
  const { killTree, ended, printed } = await start(`setsid sh -c 'echo $$; exec sleep 300' & wait`);
  onTestFinished(() => void process.kill(Number(printed)));
  killTree();
  expect(await ended).toEqual({ exitCode: -1 });
});

test('a flood of short lines arrives whole, in few pieces', async () => {
  const pieces: string[] = [];
  const started = performance.now();
  const flood = 'i=0; while [ $i -lt 30000 ]; do echo $i; i=$((i+1)); done';
  await startCommandLine(flood, { onOutput: (text) => pieces.push(text) }).ended;
  expect(pieces.join('')).toBe(Array.from({ length: 30_000 }, (_, line) => `${line}\n`).join(''));
  expect(pieces.length).toBeLessThan(250 + (performance.now() - started) / 4);
});
