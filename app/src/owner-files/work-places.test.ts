import { mkdirSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { makePlace, origin, talk } from '../../../tests/support/work-place.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { changePlaces, noPlace, placeOf, readPlaces } from './place-record.ts';
import { openCopy } from './private-copy.ts';
import { adopt, choose, chooseFiles, leave, pickedPaths, refusal, view, whileChosen } from './work-places.ts';

test('a place holds for its own conversation and owner, and recent folders are those that are still there', async () => {
  const { computer, folder } = await makePlace();
  const [gone, other] = [computer.folder('gone'), computer.folder('other')];
  const file = computer.file('prices.csv');
  for (const chosen of [gone, folder, computer.link('shortcut', other)]) await choose(talk, chosen);
  await chooseFiles(talk, [file, file]);
  rmSync(gone, { recursive: true });
  rmSync(file);

  expect(view(talk)).toEqual({
    folder: other,
    name: 'other',
    missing: false,
    files: [{ path: file, name: 'prices.csv', missing: true }],
    copy: null,
    recent: [{ folder, name: 'my work' }],
  });
  expect(pickedPaths(origin)).toEqual([other, file]);
  expect(pickedPaths({ ...origin, conversation_id: 'another' })).toEqual([]);
  expect(view({ ...talk, owner: 'noa' })).toMatchObject({ folder: '', recent: [] });
});

test('one bad file refuses all, fifty is the limit, and removing the last file removes a place without a folder', async () => {
  const { computer } = await makePlace();
  const whose = { ...talk, conversation: 'files' };
  const files = Array.from({ length: 50 }, (_, index) => computer.file(`files/${index}`));
  const key = computer.link('harmless', computer.file('.ssh/key'));
  await expect(chooseFiles(whose, [...files, key])).rejects.toThrow('protected');
  await expect(chooseFiles(whose, [computer.at('nothing')])).rejects.toThrow('missing');
  await expect(choose(whose, computer.at('profile'))).rejects.toThrow('protected');
  expect(placeOf(whose)).toBeUndefined();

  await chooseFiles(whose, files);
  await chooseFiles(whose, files.slice(0, 1));
  await expect(chooseFiles(whose, [computer.file('one more')])).rejects.toThrow('too_many_files');
  expect(placeOf(whose)?.files).toEqual(files);
  for (const file of files) await leave(whose, file);
  expect(placeOf(whose)).toBeUndefined();
});

test('a place chosen before the first message opens nothing until it is adopted, with a copy that was under way', async () => {
  const { folder } = await makePlace({ 'a.txt': 'a' });
  const unnamed = { ...talk, conversation: '' };
  await choose(unnamed, folder);
  expect(pickedPaths({ ...origin, conversation_id: '' })).toEqual([]);

  const [copy] = await Promise.all([openCopy(unnamed), adopt(talk), chooseFiles(talk, [])]);
  expect(pickedPaths(origin)).toEqual([copy.path]);
  expect(placeOf(unnamed)).toBeUndefined();

  await choose(unnamed, folder);
  await adopt(talk);
  expect(placeOf(talk)?.copy).toEqual(copy);
});

test('a folder that is chosen while its conversation gets its id is that conversation’s', async () => {
  const { folder } = await makePlace();
  const begun = { ...talk, conversation: 'begun:1' };
  const chosen = Promise.resolve().then(() => adopt({ ...talk, conversation: 'answered' }, 'begun:1'));
  await whileChosen(begun, chosen);
  await choose(begun, folder);
  expect(placeOf({ ...talk, conversation: 'answered' })?.folder).toBe(folder);
});

test('while a copy is open the place stays, and the folder itself is only read', async () => {
  const { computer, folder, at } = await makePlace({ 'a.txt': 'a' });
  const refused = (request: Omit<PolicyRequest, 'agent_id'>) =>
    refusal(origin, { ...request, agent_id: 'maya' });
  expect(refused({ kind: 'write_file', path: at('a.txt') })).toBe('');
  const copy = await openCopy(talk);

  await expect(choose(talk, computer.folder('MY WORK'))).rejects.toThrow('copy_open');
  await expect(leave(talk)).rejects.toThrow('copy_open');
  await choose(talk, folder);
  expect(view(talk).copy).toEqual({ path: copy.path });

  const sentence = `this conversation works in its own copy of the folder: use ${copy.path} in place of ${folder}`;
  expect(refused({ kind: 'edit_file', path: computer.link('back', at('a.txt')) })).toBe(sentence);
  expect(refused({ kind: 'run_command', cwd: folder })).toBe(sentence);
  expect(refused({ kind: 'write_file', path: `${copy.path}/a.txt` })).toBe('');
  expect(refused({ kind: 'read_file', path: at('a.txt') })).toBe('');
  expect(refused({ kind: 'run_command' })).toBe('');
});

test('an open copy is forgotten neither for its age nor over a record that cannot be read', async () => {
  const { computer, folder } = await makePlace();
  await openCopy(talk);
  changePlaces(({ places }) => {
    for (let at = 1; at <= 400; at++) places[`dana:${at}`] = { ...noPlace(), folder, at: Date.now() + at };
  });
  const keys = Object.keys(readPlaces().places);
  expect([keys.length, ...keys.slice(0, 2)]).toEqual([400, 'dana:talk', 'dana:2']);

  const record = computer.at('profile/workspaces.json');
  rmSync(record);
  mkdirSync(record);
  await expect(choose(talk, folder)).rejects.toThrow('EISDIR: illegal operation on a directory, read');
});
