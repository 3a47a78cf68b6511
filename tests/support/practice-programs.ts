// The stand-ins of the known AI programs and two real MCP servers, for the tests and for `npm start`.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..', '..');
const standIn = join(root, 'practice-platform', 'ai-programs', 'stand-in.mjs');

/**
 * Installs the stand-ins into `folder`, where they also store their state. The caller puts it first on the search path.
 */
export function installStandIns(folder: string) {
  mkdirSync(folder, { recursive: true });
  for (const name of ['claude', 'codex', 'gemini']) {
    const command = `"${process.execPath}" "${standIn}" ${name} "${folder}"`;
    if (process.platform === 'win32') writeFileSync(join(folder, `${name}.cmd`), `@${command} %*\r\n`);
    else writeFileSync(join(folder, name), `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 });
  }
  return {
    signOutProgram: (name: string) => writeFileSync(join(folder, `${name}.signed-out`), ''),
    /** The arguments, brief and folder of the program's last task. */
    lastTask: (name: string): { args: string[]; brief: string; cwd: string } =>
      JSON.parse(readFileSync(join(folder, `${name}.last.json`), 'utf8')),
  };
}

/** Two MCP servers for the settings key `local_mcp_custom`. The second one serves the files of `folder`. */
export function practiceServers(folder: string) {
  const server = (name: string, ...args: string[]) => ({
    name,
    command: process.execPath,
    args: [
      join(root, 'node_modules', '@modelcontextprotocol', `server-${name}`, 'dist', 'index.js'),
      ...args,
    ],
  });
  return [server('everything'), server('filesystem', folder)];
}
