/** The MCP servers that the owner set up, here or in other apps. How one is started never leaves the main process. */
import { existsSync, readdirSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { sha256 } from '../../foundation/file-digest.ts';
import { isUnseenPlace } from '../../foundation/network-path.ts';
import { asFields, asList, asRecords, asText } from '../../foundation/outside-values.ts';
import { isInside, realPath } from '../../foundation/real-path.ts';
import { loadPolicy } from '../../permissions/policy-file.ts';
import { parsed } from '../../platform/client.ts';
import { loadConfig } from '../../settings/settings-record.ts';
import type { McpServer } from '../../shared/records/local-ai.ts';
import { startedWords } from '../ai-programs/programs.ts';

/** Their servers stand in this app's own settings, which no agent can write. */
const BY_HAND = 'Zevovozo';
const SCRIPTS = /\.([cm]?[jt]s|py|rb|php|pl|sh)$/i;
const PROGRAM_MARKS = ['package.json', 'pyproject.toml', 'requirements.txt'];

export interface ServerDefinition {
  name: string;
  source: string;
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** Read afresh at every call. Of two with one name the first counts. */
export async function mcpServers(): Promise<Map<string, ServerDefinition>> {
  const servers = new Map<string, ServerDefinition>();
  function add(name: string, source: string, definition: unknown) {
    const { command, args, env, disabled } = asFields(definition);
    const isPlatformsOwn = /zevovozo/i.test(name);
    if (!name || !command || disabled === true || isPlatformsOwn || servers.has(name)) return;
    servers.set(name, {
      name,
      source,
      command: asText(command),
      args: asList(args).map(asText),
      env: Object.fromEntries(Object.entries(asFields(env)).map(([key, value]) => [key, asText(value)])),
    });
  }

  for (const own of asRecords(loadConfig().local_mcp_custom)) add(asText(own.name), BY_HAND, own);
  for (const { source, file } of await configFiles()) {
    const settings = asFields(parsed(await readFile(file, 'utf8').catch(() => ''), {}));
    for (const [name, definition] of Object.entries(asFields(settings.mcpServers)))
      add(name, source, definition);
  }
  return servers;
}

/** The digest of a command line that the owner neither wrote here nor confirmed; empty for a server they know. */
export function newStartOf({ source, command, args, env }: ServerDefinition): string {
  if (source === BY_HAND) return '';
  const digest = sha256(JSON.stringify([command, args, Object.entries(env).sort()]));
  return loadPolicy().known_starts.includes(digest) ? '' : digest;
}

/** How a server starts, for the owner's eyes alone. A key or password stays hidden where nothing could run it. */
export function startText({ command, args, env }: ServerDefinition): string {
  const quoted = (word: string) => (/^[^\s"']+$/.test(word) ? word : JSON.stringify(word));
  const variables = Object.entries(env).map(([name, value]) => `${name}=${quoted(value)}`);
  return [[command, ...args].map(quoted).join(' '), ...variables]
    .join('\n')
    .replace(/((?:key|token|secret|password)[= ]"?)[\w-]{8,}(?=["\s]|$)/gi, '$1[hidden]');
}

/**
 * Whether this file belongs to a server or an AI program here, or to a checkout that this app runs from: changing it
 * changes what is started next.
 */
export async function isStarted(path: string): Promise<boolean> {
  const servers = [...(await mcpServers()).values()].flatMap(({ command, args }) => [command, ...args]);
  const words = [...servers, ...startedWords(), process.argv[1] ?? ''];
  const files = words.filter((word) => /[\\/.]/.test(word)).map((word) => realPath(resolve(homedir(), word)));
  return files.some((file) => !isWorkedOn(file) && isInside(path, programAround(file)));
}

/** A command line may also name a folder of the owner's that its program is there for. */
function isWorkedOn(folder: string): boolean {
  if (isUnseenPlace(folder)) return false;
  if (isInside(homedir(), folder)) return true;
  try {
    return !readdirSync(folder).some((name) => PROGRAM_MARKS.includes(name) || SCRIPTS.test(name));
  } catch {
    return false; // a file, or nothing yet
  }
}

/** A script loads its other parts from the folder of its program. */
function programAround(file: string): string {
  if (!SCRIPTS.test(file) || isUnseenPlace(file) || !existsSync(file)) return file;
  const home = realPath(homedir());
  for (let folder = dirname(file); folder !== home && folder !== dirname(folder); folder = dirname(folder))
    if (PROGRAM_MARKS.some((name) => existsSync(join(folder, name)))) return folder;
  return file;
}

export async function publicServers(): Promise<McpServer[]> {
  const servers = (await mcpServers()).values();
  return Array.from(servers, ({ name, source, command }) => ({ name, source, program: basename(command) }));
}

async function configFiles() {
  const home = homedir();
  return [
    { source: 'Claude Code', file: join(home, '.claude.json') },
    { source: 'Cursor', file: join(home, '.cursor/mcp.json') },
    { source: 'Windsurf', file: join(home, '.codeium/windsurf/mcp_config.json') },
    ...(await appDataFolders(home)).map((folder) => ({
      source: 'Claude',
      file: join(folder, 'Claude/claude_desktop_config.json'),
    })),
  ];
}

async function appDataFolders(home: string): Promise<string[]> {
  if (process.platform === 'darwin') return [join(home, 'Library/Application Support')];
  if (process.platform !== 'win32') return [join(home, '.config')];
  const { APPDATA, LOCALAPPDATA } = process.env;
  const packages = join(LOCALAPPDATA || join(home, 'AppData/Local'), 'Packages');
  const fromStore = (await readdir(packages).catch(() => [])).filter((name) => /^claude_/i.test(name));
  return [
    APPDATA || join(home, 'AppData/Roaming'),
    ...fromStore.map((name) => join(packages, name, 'LocalCache/Roaming')),
  ];
}
