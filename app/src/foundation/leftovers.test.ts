import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { stillRunning, twoSleepers } from '../../../tests/support/processes.ts';
import { atomicCopy, atomicWrite, partFiles } from './atomic-write.ts';
import { openLeftovers } from './leftovers.ts';
import { processGroups, startCommandLine } from './process-tree.ts';

async function start(command: string) {
  let printed = '';
  const tree = startCommandLine(command, { onOutput: (text) => (printed += text) });
  onTestFinished(tree.killTree);
  await expect.poll(() => printed).toContain('\n');
  return printed;
}

test.runIf(process.platform === 'linux')(
  "the next start ends an earlier launch's groups, but neither its own nor a stranger with their number",
  async () => {
    const profile = makeFolder();
    const notes = () =>
      readdirSync(join(profile, 'leftovers')).map((name) => join(profile, 'leftovers', name));
    openLeftovers(profile);
    const stranger = await start(twoSleepers);
    const [note = ''] = notes();
    const earlier = { ...JSON.parse(readFileSync(note, 'utf8')), exactStart: 'long ago', mark: 'other' };
    writeFileSync(note, JSON.stringify(earlier));
    const left = [await start(twoSleepers), await start('sleep 300 & echo $!')];
    await startCommandLine('true', { onOutput() {} }).ended;
    expect(notes()).toHaveLength(3);

    openLeftovers(profile);
    const own = await start(twoSleepers);
    await processGroups.clear();
    await expect.poll(() => stillRunning(left)).toEqual([]);
    expect(stillRunning([stranger, own])).toHaveLength(4);
    expect(notes()).toHaveLength(1);
  },
);

test('the part file of a write that never ended goes with the next start', async () => {
  const [profile, folder] = [makeFolder(), makeFolder({ 'notes.part-0123456789abcdef': "the owner's" })];
  openLeftovers(profile);
  await atomicWrite(join(folder, 'a.txt'), 'whole');
  await new Promise<void>((cutOff) => {
    void atomicCopy(join(folder, 'a.txt'), join(folder, 'b.txt'), () => new Promise(() => cutOff()));
  });
  expect(readdirSync(folder)).toHaveLength(3);

  openLeftovers(profile);
  await partFiles.clear();
  expect(readdirSync(folder)).toEqual(['a.txt', 'notes.part-0123456789abcdef']);
  expect(readdirSync(join(profile, 'leftovers'))).toEqual([]);
});
