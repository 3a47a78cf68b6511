import { homedir } from 'node:os';
import { join } from 'node:path';
import { findProgram } from '../../foundation/find-program.ts';
import { namesIn } from '../../foundation/folder-entries.ts';
import { onPath } from './child-programs.ts';

/** The path of a known AI program; empty if the program isn't installed. */
export function locate(id: string): string {
  const found = onPath(id);
  if (found || id !== 'claude') return found;
  const home = homedir();
  return claudeIn(join(home, '.local/bin')) || claudeIn(join(home, '.claude/local')) || bundledClaude(home);
}

const claudeIn = (folder: string) => findProgram('claude', folder) ?? '';

/** The newest Claude Code inside Claude's desktop app. */
function bundledClaude(home: string): string {
  const roots =
    process.platform === 'win32'
      ? [join(process.env.LOCALAPPDATA || join(home, 'AppData/Local'), 'Claude-Data')]
      : [join(home, 'Library/Application Support/Claude'), join(home, '.config/Claude')];
  const places = roots.flatMap((root) => [root, ...namesIn(root).map((name) => join(root, name))]);

  let newest = { key: '', file: '' };
  for (const versions of places.map((place) => join(place, 'claude-code'))) {
    for (const version of namesIn(versions)) {
      const key = versionKey(version);
      for (const build of namesIn(join(versions, version))) {
        const file = claudeIn(join(versions, version, build));
        if (file && key > newest.key) newest = { key, file };
      }
    }
  }
  return newest.file;
}

const versionKey = (version: string) =>
  version
    .split(/[.-]/)
    .map((part) => String(Number(part) || 0).padStart(6, '0'))
    .join('.');
