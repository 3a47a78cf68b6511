/** The folders in which the owner lately used Claude Code or Codex, read from these programs' session files. */
import { open, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { isFolder } from '../../foundation/file-errors.ts';
import { formIsInside, writtenForm } from '../../foundation/real-path.ts';
import { shell } from '../../shell/index.ts';

interface RecentFolder {
  path: string;
  name: string;
  /** The date of the latest use, in UTC. */
  last_used: string;
  program: string;
}

interface Session {
  file: string;
  at: number;
  program: string;
}

const LIST_HOLDS_MS = 60_000;
const MOST_KEPT = 40;
const DAYS = 30;
const SESSIONS_A_DAY = 20;
const HEAD_BYTES = 64 * 1024;

let recentCache: { at: number; home: string; folders: Promise<RecentFolder[]> } | undefined;

/** The folders in which the owner lately used an AI program, the latest first. Never rejects. */
export async function recentFolders(limit = 20): Promise<RecentFolder[]> {
  const home = homedir();
  if (recentCache?.home !== home || Date.now() - recentCache.at >= LIST_HOLDS_MS)
    recentCache = { at: Date.now(), home, folders: findFolders(home) };
  return (await recentCache.folders).slice(0, limit);
}

async function findFolders(home: string): Promise<RecentFolder[]> {
  const sessions = [...(await claudeSessions(home)), ...(await codexSessions(home))];
  const folders = new Map<string, RecentFolder>();
  for (const { file, at, program } of sessions.sort((a, b) => b.at - a.at)) {
    const path = projectOf(await cwdOfSession(file).catch(() => ''), home);
    if (!path || folders.has(path) || !isFolder(path)) continue;
    const last_used = new Date(at).toISOString().slice(0, 10);
    folders.set(path, { path, name: basename(path), last_used, program });
    if (folders.size === MOST_KEPT) break;
  }
  return [...folders.values()];
}

/** The newest Claude Code session of each project. */
async function claudeSessions(home: string): Promise<Session[]> {
  const projects = join(home, '.claude/projects');
  const newest: Session[] = [];
  for (const name of await readdir(projects).catch(() => [])) {
    const sessions = await sessionsIn(join(projects, name), 'claude');
    newest.push(...sessions.sort((a, b) => b.at - a.at).slice(0, 1));
  }
  return newest;
}

async function codexSessions(home: string): Promise<Session[]> {
  const sessions: Session[] = [];
  const day = new Date();
  for (let back = 0; back < DAYS; back++, day.setDate(day.getDate() - 1)) {
    const date = [day.getFullYear(), day.getMonth() + 1, day.getDate()];
    const folder = join(home, '.codex/sessions', ...date.map((part) => String(part).padStart(2, '0')));
    sessions.push(...(await sessionsIn(folder, 'codex', SESSIONS_A_DAY)));
  }
  return sessions;
}

async function sessionsIn(folder: string, program: string, last = Infinity): Promise<Session[]> {
  try {
    const names = (await readdir(folder)).filter((name) => name.endsWith('.jsonl')).slice(-last);
    const files = names.map((name) => join(folder, name));
    return await Promise.all(files.map(async (file) => ({ file, program, at: (await stat(file)).mtimeMs })));
  } catch {
    return []; // an unreadable folder counts as missing
  }
}

async function cwdOfSession(file: string): Promise<string> {
  const handle = await open(file);
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(HEAD_BYTES)).finally(() => handle.close());
  const written = /"cwd"\s*:\s*("(?:[^"\\]|\\.)+")/.exec(buffer.toString('utf8', 0, bytesRead))?.[1];
  return written ? JSON.parse(written) : '';
}

/** The project folder in which a session ran; empty if the session's folder isn't a project of the owner's. */
function projectOf(cwd: string, home: string): string {
  if (!cwd) return '';
  const path = resolve(cwd).replace(/[\\/]\.(claude|codex)[\\/]worktrees([\\/].*)?$/i, '');
  const form = writtenForm(path);
  const isNoProject =
    dirname(path) === path ||
    form === writtenForm(home) ||
    /\/(appdata|zevovozo\/ai work)(\/|$)/.test(form) ||
    formIsInside(form, writtenForm(shell.app.folder('temp')));
  return isNoProject ? '' : path;
}
