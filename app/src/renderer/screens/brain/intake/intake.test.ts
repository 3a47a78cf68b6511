import { expect, test } from 'vitest';
import { filesBelow } from './dropped-files.ts';
import {
  asFileName,
  batchOf,
  isAccepted,
  isSkipped,
  nameOfText,
  PIECE,
  piecesOf,
  uploadId,
  withoutEnding,
} from './file-rules.ts';

test('which files are taken, and which parts of a folder are left out', () => {
  expect(['A.PDF', 'talk.M4A', 'notes.md'].every(isAccepted)).toBe(true);
  expect(['photo.png', 'all.zip', 'pdf'].some(isAccepted)).toBe(false);
  expect(
    ['a/.git/x.txt', '__MACOSX/x.txt', 'a/Build/x.txt', 'a/.DS_Store', 'node_modules'].every(isSkipped),
  ).toBe(true);
  expect(['dist.pdf', 'builder/x.txt', 'a/notes.txt'].some(isSkipped)).toBe(false);
  const many = [...Array.from({ length: 250 }, (_, at) => ({ name: `${at}.txt` })), { name: 'x.png' }];
  expect(batchOf(many)).toMatchObject({ files: { length: 200 }, otherTypes: 1, tooMany: 50 });
});

test('pieces and names', () => {
  expect(piecesOf(PIECE)).toEqual([[0, PIECE]]);
  expect(piecesOf(PIECE + 1)).toEqual([
    [0, PIECE],
    [PIECE, PIECE + 1],
  ]);
  expect(uploadId('Q3 plan (final).pdf', 7, 'u')).toBe('7_u_Q3_plan_final_.pdf');
  expect(asFileName('Plan: a/b?')).toBe('Plan_ a_b_');
  expect(['minutes.2024.docx', '.env', 'plain'].map(withoutEnding)).toEqual([
    'minutes.2024',
    '.env',
    'plain',
  ]);
});

test.each([
  ['Call Dana at (052) 123-4567 tomorrow. She waits.\nCakes', 'Call Dana at tomorrow. She waits'],
  ['+972 52 123 4567\ndana@levi.example: a cake', 'a cake'],
  ['Minutes of 2026-12-28 10:30', 'Minutes of 2026-12-28 10:30'],
  ['Budget 2025 - 2026: 10 points', 'Budget 2025 - 2026: 10 points'],
])('%j names no person’s number or address, but dates', (text, name) => expect(nameOfText(text)).toBe(name));

const file = (name: string) =>
  ({ name, isFile: true, file: (done: (file: File) => void) => done(new File([], name)) }) as never;
const unreadable = (name: string) =>
  ({
    name,
    isFile: true,
    file: (_: unknown, fail: (why: Error) => void) => fail(new Error('gone')),
  }) as never;

function folder(name: string, children: FileSystemEntry[]) {
  const batches = [children.slice(0, 1), children.slice(1), []];
  const createReader = () => ({
    readEntries: (done: (batch: FileSystemEntry[]) => void) => done(batches.shift() ?? []),
  });
  return { name, isFile: false, isDirectory: true, createReader } as never as FileSystemEntry;
}

test('a folder is read in all its batches, eight levels deep, and tells what it could not read', async () => {
  let deep = folder('9', [file('too deep.txt')]);
  for (let level = 8; level > 1; level--) deep = folder(String(level), [file(`level ${level}.txt`), deep]);
  const given = await filesBelow([
    folder('top', [file('one.txt'), folder('.git', [file('config')]), unreadable('locked.txt'), deep]),
  ]);
  expect(given.files.map(({ name }) => name)).toEqual([
    'one.txt',
    ...[2, 3, 4, 5, 6, 7, 8].map((level) => `level ${level}.txt`),
  ]);
  expect(given.unreadable).toBe(1);
});
