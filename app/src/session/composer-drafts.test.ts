import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { MessageFile } from '../shared/records/chat.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { createDraftStore } from './composer-drafts.ts';

const letter: MessageFile = { kind: 'file', filename: 'Pasted text', text: 'Dear baker', pasted: true };
const draft = (text: string, ...files: MessageFile[]) => ({ text, files });

function computerWithDraft() {
  const { app, secrets, computer } = makeShellInMemory();
  const folder = join(app.folder('profile'), 'drafts');
  const launch = (time = 5) => createDraftStore(folder, secrets, () => time);
  launch().write('dana', 'ben', 'c', draft('Dear mill', letter));
  const files = () => readdirSync(folder).map((name) => join(folder, name));
  return { launch, files, file: files()[0] ?? '', computer, secrets };
}

test('a draft outlives the launch, encrypted, for its owner and place alone, until it is emptied', () => {
  const { launch, file } = computerWithDraft();
  expect(readFileSync(file, 'utf8')).not.toContain('Dear');
  expect(launch().read('dana', 'ben', 'c')).toEqual({ ...draft('Dear mill', letter), persistent: true });
  expect([launch().read('tom', 'ben', 'c').text, launch().read('dana', 'ben').text]).toEqual(['', '']);
  launch().write('dana', 'ben', 'c', draft(''));
  expect(launch().read('dana', 'ben', 'c')).toMatchObject(draft(''));
});

test('the oldest drafts make room, also when the clock was set back', () => {
  const store = computerWithDraft().launch(1);
  const kept = (...ids: string[]) => ids.map((id) => store.read('dana', 'ben', id).text.length);
  for (let id = 1; id <= 50; id++) store.write('dana', 'ben', `${id}`, draft('x'));
  expect(kept('c', '1', '50')).toEqual([0, 1, 1]);
  for (const id of 'vwxyz')
    store.write('dana', 'ben', id, draft('x', { ...letter, text: 'x'.repeat(370_000) }));
  expect(kept('50', 'v', 'w', 'z')).toEqual([0, 0, 1, 1]);
  const tooLong = { ...letter, text: 'x'.repeat(1_000_000) };
  expect(store.write('dana', 'ben', 'z', draft('With a book', tooLong))).toEqual({ persistent: false });
  expect(store.read('dana', 'ben', 'z')).toMatchObject(draft('With a book'));

  expect(() => store.write('dana', 'ben', 'z', draft('x'.repeat(100_001)))).toThrow('draft_too_large');
  expect(() => store.write('dana', '', 'z', draft('x'))).toThrow('invalid_draft_context');
  expect(() => store.read('dana', 'ben', 'c'.repeat(201))).toThrow('invalid_draft_context');
});

test('without a keyring nothing reaches the disk; unlocked later, old and new drafts are both there', () => {
  const { launch, file, computer } = computerWithDraft();
  const stored = readFileSync(file);
  computer.hasKeyring = false;
  const store = launch();
  expect(store.write('dana', 'iris', '', draft('Typed while locked'))).toEqual({ persistent: false });
  expect(readFileSync(file)).toEqual(stored);

  computer.hasKeyring = true;
  store.write('dana', 'maya', '', draft('Later'));
  expect(launch().read('dana', 'ben', 'c').text).toBe('Dear mill');
  expect(launch().read('dana', 'iris').text).toBe('Typed while locked');
});

test('a file that makes no sense is set aside, never written over', () => {
  const { secrets } = computerWithDraft();
  const tooLarge = secrets.encrypt(JSON.stringify({ key: { text: 'x'.repeat(8_000_000) } }));
  for (const bytes of [Buffer.from('another key'), secrets.encrypt('{"a'), secrets.encrypt('[]'), tooLarge]) {
    const { launch, file, files } = computerWithDraft();
    writeFileSync(file, bytes);
    launch().write('dana', 'ben', 'c', draft('Anew'));
    expect(launch().read('dana', 'ben', 'c').text).toBe('Anew');
    expect(files().some((other) => readFileSync(other).equals(bytes))).toBe(true);
  }
});

test('a file that cannot be read fails the write, and is read once it can be', () => {
  const { launch, file } = computerWithDraft();
  const stored = readFileSync(file);
  rmSync(file);
  mkdirSync(file);
  const store = launch();
  expect(() => store.write('dana', 'iris', '', draft('New'))).toThrow();
  rmSync(file, { recursive: true });
  writeFileSync(file, stored);
  expect(store.read('dana', 'ben', 'c').text).toBe('Dear mill');
});
