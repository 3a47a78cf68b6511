import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { openFile, openWebAddress } from './opener.ts';

const folder = mkdtempSync(join(tmpdir(), 'opener-'));
afterAll(() => rmSync(folder, { recursive: true }));

describe.skipIf(process.platform === 'win32')('opening', () => {
  function opener(lines: string): string {
    const file = join(folder, `opener-${Math.random()}`);
    writeFileSync(file, `#!/bin/sh\n${lines}\n`, { mode: 0o755 });
    return file;
  }

  it('hands the address over as one argument that no shell reads', async () => {
    const seen = join(folder, 'seen');
    const address = 'https://a.example/?q=$(id)&b=`id`;x';
    await openWebAddress(address, opener(`printf '%s|' "$@" > ${seen}`), ['first']);
    expect(readFileSync(seen, 'utf8')).toBe(`first|${address}|`);
  });

  it('fails when the program fails or is missing', async () => {
    await expect(openWebAddress('https://a.example', opener('exit 3'))).rejects.toThrow('No browser');
    await expect(openWebAddress('https://a.example', 'no-such-program')).rejects.toThrow(
      'has no no-such-program',
    );
  });

  it('opens only what exists, by its full path', async () => {
    const seen = join(folder, 'seen');
    const file = join(folder, '$(id) "a".txt');
    writeFileSync(file, '');
    const program = opener(`printf '%s|' "$@" > ${seen}`);
    await openFile(file, program);
    await expect(openFile('package.json', program)).rejects.toThrow('not a full path');
    await expect(openFile(join(folder, 'gone'), program)).rejects.toThrow('no such file');
    expect(readFileSync(seen, 'utf8')).toBe(`${file}|`);
    await expect(openFile(file, opener('exit 4'))).rejects.toThrow('No program');
  });

  it.each(['file:///etc/passwd', 'javascript:alert(1)', '--help', 'a.example'])(
    'refuses %s',
    async (address) => {
      await expect(openWebAddress(address, opener('exit 0'))).rejects.toThrow('Only web addresses');
    },
  );
});
