import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { changeJson, readJson, replaceFile } from './json-file.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'json-file-')), 'profile');
  file = join(folder, 'list.json');
});

const add = (entry: string) => (current: unknown) => [...((current as string[] | undefined) ?? []), entry];

test('the first change makes folder and file, for this user only', () => {
  expect(readJson(file)).toBeUndefined();
  changeJson(file, add('a'));
  expect(changeJson(file, add('b'))).toEqual(['a', 'b']);
  expect(readFileSync(file, 'utf8')).toBe('[\n  "a",\n  "b"\n]');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(readdirSync(folder)).toEqual(['list.json']);
});

test('a broken file is kept under another name before the next write', () => {
  mkdirSync(folder);
  writeFileSync(file, '["precious", "cut in ha');
  expect(readJson(file)).toBeUndefined();
  expect(changeJson(file, add('new'))).toEqual(['new']);
  const kept = readdirSync(folder).filter((name) => name !== 'list.json');
  expect(kept).toHaveLength(1);
  expect(readFileSync(join(folder, kept[0]!), 'utf8')).toBe('["precious", "cut in ha');
});

test('what cannot be read is neither taken for empty nor replaced', () => {
  mkdirSync(join(file, 'inside'), { recursive: true });
  expect(readJson(file)).toBeUndefined();
  expect(() => changeJson(file, add('new'))).toThrow('EISDIR');
  expect(() => replaceFile(file, 'new')).toThrow();
  expect(readdirSync(folder)).toEqual(['list.json']);
  expect(readdirSync(file)).toEqual(['inside']);
});
