// For tests: makes a temporary home folder that contains the app's profile.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { openSettings } from '../settings/settings-record.ts';
import { openPolicy } from './policy-file.ts';

export function makeComputer() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  const at = (name: string) => join(home, name);
  const prepared = (name: string) => {
    mkdirSync(dirname(at(name)), { recursive: true });
    return at(name);
  };
  vi.stubEnv('HOME', home);
  openSettings(at('profile'));
  openPolicy(at('profile'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, maxRetries: 10 });
  });
  return {
    at,
    folder(name: string) {
      mkdirSync(at(name), { recursive: true });
      return at(name);
    },
    file(name: string, text = '') {
      writeFileSync(prepared(name), text);
      return at(name);
    },
    link(name: string, target: string) {
      symlinkSync(target, prepared(name));
      return at(name);
    },
  };
}

export type TestComputer = ReturnType<typeof makeComputer>;
