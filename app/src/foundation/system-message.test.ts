import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeFolder } from '../../../tests/support/folders.ts';
import { showSystemMessage } from './system-message.ts';

test.runIf(process.platform === 'linux')(
  'the first program that can say it does, whatever the text holds',
  async () => {
    const folder = makeFolder({
      zenity: '#!/bin/sh\nexit 1',
      gdbus: '#!/bin/sh\nprintf "%s\\n" "$@" > "$(/usr/bin/dirname "$0")/said"',
      xmessage: '#!/bin/sh\n/usr/bin/touch "$(/usr/bin/dirname "$0")/twice"',
    });
    for (const name of ['zenity', 'gdbus', 'xmessage']) chmodSync(join(folder, name), 0o755);
    vi.stubEnv('PATH', folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(await showSystemMessage('Zevovozo', 'Disk "C" is full; $(free) some')).toBe(true);
    expect(readFileSync(join(folder, 'said'), 'utf8')).toContain('\nDisk "C" is full; $(free) some\n');
    expect(existsSync(join(folder, 'twice'))).toBe(false);
  },
);
