/** The MCP servers that the owner set up, here or in other apps. How one is started never leaves the main process. */
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { asFields, asList, asRecords, asText } from '../../foundation/outside-values.ts';
import { parsed } from '../../platform/client.ts';
import { loadConfig } from '../../settings/settings-record.ts';
import type { McpServer } from '../../shared/records/local-ai.ts';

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

  for (const own of asRecords(loadConfig().local_mcp_custom)) add(asText(own.name), 'Zevovozo', own);
  for (const { source, file } of await configFiles()) {
    const settings = asFields(parsed(await readFile(file, 'utf8').catch(() => ''), {}));
    for (const [name, definition] of Object.entries(asFields(settings.mcpServers)))
      add(name, source, definition);
  }
  return servers;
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
