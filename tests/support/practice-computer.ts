// An owner's computer in a temporary folder: a home, a profile, and an opener that only notes what it was given.
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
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

export function makePracticeComputer() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qv-')));
  const home = join(folder, 'home');
  const programs = join(folder, 'programs');
  const opened = join(folder, 'opened');
  for (const each of [home, programs]) mkdirSync(each);
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, {
    mode: 0o755,
  });

  return {
    home,
    profile: join(folder, 'profile'),
    /** Nothing of the desktop of whoever runs the tests is within reach. */
    env: {
      HOME: home,
      XDG_CONFIG_HOME: '',
      XDG_DATA_HOME: '',
      PATH: programs + delimiter + process.env['PATH'],
      LANG: 'en_US.UTF-8',
      LC_ALL: '',
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
      DBUS_SESSION_BUS_ADDRESS: '',
    },
    /** The addresses and files that the system was asked to open, in order. */
    opened: () => (existsSync(opened) ? readFileSync(opened, 'utf8').split('\n').slice(0, -1) : []),
    /** As an owner who edits the file by hand; a running app reads it at its next use. */
    changeSettings: (patch: Settings) =>
      void changeJson(join(folder, 'profile', 'config.json'), (now) => ({ ...Object(now), ...patch })),
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }),
  };
}
