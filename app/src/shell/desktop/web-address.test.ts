import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { openWebAddress } from './web-address.ts';

const folder = mkdtempSync(join(tmpdir(), 'opener-'));
afterAll(() => rmSync(folder, { recursive: true }));

describe.skipIf(process.platform === 'win32')('openWebAddress', () => {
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

  it.each(['file:///etc/passwd', 'javascript:alert(1)', '--help', 'a.example'])(
    'refuses %s',
    async (address) => {
      await expect(openWebAddress(address, opener('exit 0'))).rejects.toThrow('Only web addresses');
    },
  );
});
