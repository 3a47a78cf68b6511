import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { isInside, isReallyInside, realPath } from './real-path.ts';

const top = realpathSync(mkdtempSync(join(tmpdir(), 'paths-')));
const at = (name: string) => join(top, name);
mkdirSync(at('work'));
mkdirSync(at('outside/deep'), { recursive: true });
writeFileSync(at('work/file'), '');
const links = {
  out: '../outside/deep',
  dangling: at('outside/new.txt'),
  twice: 'dangling',
  'up-from-link': 'out/../new.txt',
  'through-nothing': 'missing/../out',
  loop: 'loop',
};
for (const [name, target] of Object.entries(links)) symlinkSync(target, at(`work/${name}`));
afterAll(() => rmSync(top, { recursive: true }));

test.each([
  ['work/new/er.txt', 'work/new/er.txt'],
  ['work/file/below', 'work/file/below'],
  ['work/out/new/er.txt', 'outside/deep/new/er.txt'],
  ['work/dangling', 'outside/new.txt'],
  ['work/twice', 'outside/new.txt'],
  ['work/up-from-link', 'outside/new.txt'],
  ['work/through-nothing/x', 'outside/deep/x'],
  ['work/loop/x', 'work/loop/x'],
])('%s leads to %s', (path, real) => {
  expect(realPath(at(path))).toBe(at(real));
});

const canMount = spawnSync('unshare', ['--mount', 'true']).status === 0;
test.runIf(canMount)(
  'a folder that is mounted twice is one place for what closes, and two for what opens',
  () => {
    const again = at('holder/again');
    mkdirSync(again, { recursive: true });
    execFileSync('mount', ['--bind', at('outside'), again]);
    onTestFinished(() => void execFileSync('umount', [again]));
    for (const folder of ['outside/deep', 'holder/again/deep', 'holder'])
      for (const path of ['outside/deep/new', 'holder/again/deep/new'])
        expect(isInside(at(path), at(folder)), `${path} in ${folder}`).toBe(true);
    expect(isReallyInside(at('holder/again/deep/new'), at('outside/deep'))).toBe(false);
  },
);

test('no number of missing folders hides the link above them', () => {
  expect(isInside(at(`work/out/${'a/'.repeat(5000)}x`), at('work'))).toBe(false);
});

test.each([
  ['work', 'work/', true],
  ['WORK/a.txt', 'work', true],
  ['outside/deep/a.txt', 'work/out', true],
  ['workshop/a.txt', 'work', false],
  ['work\\a.txt', 'work', false],
  ['work/../a.txt', 'work', false],
  ['work/out', 'work', false],
])('%s inside %s: %s', (path, folder, inside) => {
  expect(isInside(`${top}/${path}`, at(folder))).toBe(inside);
  expect(isInside(`${top}/${path}`, '/')).toBe(true);
});

test.runIf(process.platform === 'linux')('a way that only the system can follow is not guessed at', () => {
  const noText = Buffer.from([0xff]);
  symlinkSync(at('outside'), Buffer.concat([Buffer.from(at('work/')), noText]));
  symlinkSync(noText, at('work/unreadable'));
  expect(() => realPath(at('work/unreadable/x'))).toThrow('no telling where');

  // Each short link stands for a very long path. The system follows both links, but refuses the two paths written out.
  const long = `${'d'.repeat(250)}/`.repeat(9);
  mkdirSync(at(`work/${long}`), { recursive: true });
  symlinkSync(long, at('work/a'));
  mkdirSync(at(`work/a/${long}`), { recursive: true });
  symlinkSync(long, at('work/a/b'));
  symlinkSync(at('outside'), at('work/a/b/escape'));
  try {
    expect(() => realPath(at('work/a/b/escape/x'))).toThrow('no telling where');
  } finally {
    rmSync(at(`work/a/${'d'.repeat(250)}`), { recursive: true });
  }
});
