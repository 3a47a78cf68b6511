import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { acquire, fileKey, ownerOf, release, withResources, type ResourceKey } from './resource-locks.ts';

test('work on a common key runs in the order of the requests, also after a failure; other work does not wait', async () => {
  const started: string[] = [];
  const ends = new Map<string, { resolve(value: string): void; reject(failure: Error): void }>();
  const run = (name: string, ...keys: ResourceKey[]) =>
    withResources(keys, () => {
      started.push(name);
      return new Promise<string>((resolve, reject) => ends.set(name, { resolve, reject }));
    });

  const first = run('first', 'shell', 'shell');
  const both = run('both', 'clipboard', 'shell');
  void run('third', 'clipboard');
  void run('free');
  await nextTurn();
  expect(started.sort()).toEqual(['first', 'free']);

  ends.get('first')?.reject(new Error('broke'));
  await expect(first).rejects.toThrow('broke');
  await nextTurn();
  void run('late', 'shell');
  await nextTurn();
  expect(started).toEqual(['first', 'free', 'both']);

  ends.get('both')?.resolve('fine');
  expect(await both).toBe('fine');
  await nextTurn();
  expect(started.slice(3).sort()).toEqual(['late', 'third']);
});

test('one file has one key however it is written', () => {
  expect(fileKey(' notes/../Report.md ')).toBe(fileKey(`${process.cwd()}/report.MD`));
  expect(fileKey(' ')).toBe('fs:(unnamed)');
});

test('the mouse and keyboard have one owner, and only that one gives them up', () => {
  expect([acquire('computer', 'a').ok, acquire('computer', 'a').ok]).toEqual([true, true]);
  release('computer', 'b');
  expect(acquire('computer', 'b')).toEqual({ ok: false, owner: 'a' });
  release('computer', 'a');
  expect(ownerOf('computer')).toBe('');
});
