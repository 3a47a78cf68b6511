/** The owner's MCP servers, from our settings and those of other apps. Command lines stay in the main process. */
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { sha256 } from '../../foundation/file-digest.ts';
import { asFields, asList, asRecords, textOrJson } from '../../foundation/outside-values.ts';
import { loadPolicy } from '../../permissions/policy-file.ts';
import { loadConfig } from '../../settings/settings-record.ts';
import { parsed } from '../../shared/json-text.ts';
import type { McpServer } from '../../shared/records/local-ai.ts';

/** The `source` of servers that the owner added in this app's own settings, which no agent can change. */
const BY_HAND = 'Zevovozo';

export interface ServerDefinition {
  name: string;
  source: string;
  command: string;
  args: string[];
  env: Record<string, string>;
}

/** Reads this app's settings and those of other apps at each call. Of servers with the same name the first counts. */
export async function mcpServers(): Promise<Map<string, ServerDefinition>> {
  const servers = new Map<string, ServerDefinition>();
  function add(name: string, source: string, definition: unknown) {
    const { command, args, env, disabled } = asFields(definition);
    const isPlatformsOwn = /zevovozo/i.test(name);
    if (!name || !command || disabled === true || isPlatformsOwn || servers.has(name)) return;
    servers.set(name, {
      name,
      source,
      command: textOrJson(command),
      args: asList(args).map(textOrJson),
      env: Object.fromEntries(Object.entries(asFields(env)).map(([key, value]) => [key, textOrJson(value)])),
    });
  }

  for (const own of asRecords(loadConfig().local_mcp_custom)) add(textOrJson(own.name), BY_HAND, own);
  for (const { source, file } of await configFiles()) {
    const settings = asFields(parsed(await readFile(file, 'utf8').catch(() => ''), {}));
    for (const [name, definition] of Object.entries(asFields(settings.mcpServers)))
      add(name, source, definition);
  }
  return servers;
}

/**
 * The digest of the server's command line if it comes from another app's settings and the owner has yet to confirm it;
 * otherwise empty.
 */
export function newStartOf({ source, command, args, env }: ServerDefinition): string {
  if (source === BY_HAND) return '';
  const digest = sha256(JSON.stringify([command, args, Object.entries(env).sort()]));
  return loadPolicy().known_starts.includes(digest) ? '' : digest;
}

/** Variables and options whose names end like this may have a secret value. */
const SECRET_NAME = /(key|token|secret|password)$/i;
/** What a secret value looks like. A path such as "./books.pem" doesn't match, and is shown. */
const SECRET = /^[\w-]{8,}$/;
const HIDDEN = '[hidden]';
/** Options and words that may come before the package's name, such as "-y" in "npx -y books". */
const BEFORE_PACKAGE = /^(-y|--yes|-q|--quiet|-i|-t|-it|-u|--rm|--no-\S+|--prefer-\S+|\/c)$/;
const STARTS_NEXT = /^(run|exec|x|dlx|tool)$/;

/**
 * The command line that starts a server, shown only to the owner. Hides the values of keys and passwords, but never a
 * word that may be a program or package: "npx --token books" runs "books".
 */
export function startText({ command, args, env }: ServerDefinition): string {
  const quoted = (word: string) => (/^[^\s"']+$/.test(word) ? word : JSON.stringify(word));
  // true if an argument is a command or program text, which might run any of the values
  const runsLine = args.some(
    (arg, index) =>
      /^(-\w*[ce]|--eval|--call|-p|--print)$/.test(args[index - 1] ?? '') && !/^\w+=[\w-]*$/.test(arg),
  );
  const isSecret = (name: string, value: string) => !runsLine && SECRET_NAME.test(name) && SECRET.test(value);
  const runs = args.findIndex(
    (arg, index) =>
      !arg.startsWith('-') && !STARTS_NEXT.test(arg) && !/^-(?!$)/.test(unlessHarmless(args[index - 1])),
  );
  const words = args.map((arg, index) => {
    const [name = '', ...value] = arg.split('=');
    if (value.length) return isSecret(name, value.join('=')) ? `${name}=${HIDDEN}` : arg;
    const before = args[index - 1] ?? '';
    return runs >= 0 && index > runs && /^-/.test(before) && isSecret(before, arg) ? HIDDEN : arg;
  });
  const variables = Object.entries(env).map(([name, value]) => {
    // the value is shown if the command line uses the variable: "cmd /c npx %BOOKS_TOKEN%" runs the package it names
    const isNamed = args.some((arg) => arg.includes(name));
    return `${name}=${!isNamed && isSecret(name, value) ? HIDDEN : quoted(value)}`;
  });
  return [[command, ...words].map(quoted).join(' '), ...variables].join('\n');
}

const unlessHarmless = (before = '') => (BEFORE_PACKAGE.test(before) ? '' : before);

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
