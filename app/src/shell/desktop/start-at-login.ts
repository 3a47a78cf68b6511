// Start at login on Linux, by a file in the autostart folder, which the desktop's settings may change too.
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../foundation/json-file.ts';
import { configFolder } from '../folders.ts';
import type { Desktop } from '../types.ts';
import type { DesktopApp } from './services.ts';

export function openStartAtLogin({ id, title, program }: DesktopApp): Desktop['startAtLogin'] {
  const file = join(configFolder(), 'autostart', `${id}.desktop`);

  return {
    isOn() {
      try {
        return !/^(Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m.test(readFileSync(file, 'utf8'));
      } catch {
        return false;
      }
    },
    set(on, args) {
      if (!on) return rmSync(file, { force: true });
      const exec = [program.command, ...program.args, ...args].map(quote).join(' ');
      replaceFile(file, `[Desktop Entry]\nType=Application\nName=${title}\nExec=${exec}\n`);
    },
  };
}

/** Quotes a word for the Exec line. Backslashes are doubled again, as in all lines of such files. */
function quote(word: string): string {
  const quoted = `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');
}
