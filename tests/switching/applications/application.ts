// Foreign applications from the system's packages, each with some data. Only `tools/walk-capture.mjs` uses them: it
// captures them, which means that it saves their screens.
import { execFile, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { until } from '../../support/until.ts';

export interface ForeignApplication {
  packages: string[];
  /** Packages from npm with their versions. They are installed into a folder of their own. */
  modules?: Record<string, string>;
  /** Makes the application's data below this folder and serves it at this port. */
  begin(folder: string, port: number, modules: string): Promise<RunningApplication>;
}

export interface RunningApplication {
  address: string;
  user: string;
  password: string;
  /** The pages with menus ("" is the open page) and a selector of their links, or the links if a script draws them. */
  menus: { pages: string[]; links: string } | { entries: string[] };
  /** Texts that must never reach the platform. */
  secrets: string[];
  /**
   * Every database row or file, under the table or folder it is in. Saving the application's screens must not change
   * them.
   */
  rows(): Promise<Map<string, string[]>>;
  /**
   * Matches changes that a mere visit causes. A change is a text such as "sessions + …", which begins with the table or
   * folder that has changed.
   */
  marks: RegExp;
  stop(): Promise<unknown>;
}

export const run = promisify(execFile);

interface ServerOptions {
  cwd: string;
  env?: NodeJS.ProcessEnv;
}

/** Returns a function that ends the program and everything that it has started. */
export function startServer(program: string, args: string[], { cwd, env = {} }: ServerOptions) {
  const server = spawn(program, args, {
    cwd,
    env: { ...process.env, ...env },
    detached: true,
    stdio: 'ignore',
  });
  const kill = () => void process.kill(-server.pid!, 'SIGKILL'); // killed at once, since its data is deleted next
  const hasEnded = once(server, 'exit');
  void hasEnded.then(() => process.off('exit', kill));
  process.once('exit', kill);
  return async () => {
    if (server.exitCode === null) kill();
    await hasEnded;
  };
}

/** Starts a server. Resolves once it answers at this address. */
export async function serve(address: string, program: string, args: string[], options: ServerOptions) {
  const stop = startServer(program, args, options);
  const answers = () =>
    fetch(address, { redirect: 'manual' }).then(
      () => true,
      () => false,
    );
  await until(`an answer of ${address}`, answers, 120_000);
  return stop;
}

export async function sqliteRows(file: string) {
  const { stdout } = await run('sqlite3', [file, '.dump'], { maxBuffer: 500_000_000 });
  const rows = new Map<string, string[]>();
  for (const [, table = '', row = ''] of stdout.matchAll(/^INSERT INTO "?(\w+)"? VALUES(.*)$/gm))
    rows.set(table, [...(rows.get(table) ?? []), row]);
  return rows;
}

export const digestOf = (file: string) => createHash('sha256').update(readFileSync(file)).digest('hex');

export function fileRows(folder: string) {
  const rows = new Map<string, string[]>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    rows.set(file.slice(folder.length + 1), [digestOf(file)]);
  }
  return rows;
}
