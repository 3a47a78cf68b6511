// An owner's computer in a temporary folder: a home, a profile, and an `xdg-open` that only notes what it should open.
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { changeJson } from '../../app/src/foundation/json-file.ts';
import type { Settings } from '../../app/src/settings/settings-record.ts';

export type PracticeComputer = ReturnType<typeof makePracticeComputer>;

/** Parts of the profile that a running app has open, so they can't be deleted. */
const inUse = ['browser', 'hidden-browser', 'film-browser', 'instance'];

export function makePracticeComputer() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qv-')));
  const home = join(folder, 'home');
  const programs = join(folder, 'programs');
  const opened = join(folder, 'opened');
  const profile = join(folder, 'profile');
  function furnish() {
    for (const each of [home, programs]) mkdirSync(each, { recursive: true });
    writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, {
      mode: 0o755,
    });
  }
  furnish();

  return {
    home,
    profile,
    /** This folder comes first on the search path. */
    programs,
    /** Keeps tests away from the developer's own desktop. */
    env: {
      HOME: home,
      XDG_CONFIG_HOME: '',
      XDG_DATA_HOME: '',
      PATH: [programs, ...withoutAiPrograms(process.env['PATH'])].join(delimiter),
      LANG: 'en_US.UTF-8',
      LC_ALL: '',
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      DBUS_SESSION_BUS_ADDRESS: '',
    },
    /** The addresses and files that the system was asked to open, in order. */
    opened: () => (existsSync(opened) ? readFileSync(opened, 'utf8').split('\n').slice(0, -1) : []),
    /** Changes the settings file as an owner does by hand. A running app reads it at its next use. */
    changeSettings: (patch: Settings) =>
      void changeJson(join(profile, 'config.json'), (now) => ({ ...Object(now), ...patch })),
    /** Empties the computer for the next test, while the app stays open on it. */
    empty() {
      removeAllBut(folder, ['profile']);
      removeAllBut(profile, inUse);
      furnish();
    },
    remove: () => remove(folder),
  };
}

/** Takes folders with the developer's own AI programs off the search path, but keeps those that hold `sh` or `node`. */
function withoutAiPrograms(searchPath = ''): string[] {
  const holds = (folder: string, ...names: string[]) => names.some((name) => existsSync(join(folder, name)));
  return searchPath
    .split(delimiter)
    .filter((folder) => !holds(folder, 'claude', 'codex', 'gemini') || holds(folder, 'sh', 'node'));
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true, maxRetries: 10 });

function removeAllBut(folder: string, kept: string[]) {
  for (const name of readdirSync(folder)) if (!kept.includes(name)) remove(join(folder, name));
}
