/** The AI programs on this computer: those we know, those that the owner added, and the switch for all of them. */
import { asRecords, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { loadConfig, saveConfig } from '../../settings/settings-record.ts';
import { cut } from '../../shared/cut.ts';
import type { LocalAgent } from '../../shared/records/local-ai.ts';
import { runQuick } from './child-programs.ts';
import { KNOWN, knownProgram, type KnownProgram } from './known-programs.ts';
import { locate } from './locate.ts';

export interface CustomProgram {
  id: string;
  name: string;
  command: string;
  good_at: string;
}

const MOST_CUSTOM = 20;
const STATUS_MS = 25_000;
const YES_HOLDS_MS = 10 * 60_000;

/** When each program was last found to be signed in. Other results aren't remembered. */
const statusCache = new Map<string, { at: number; file: string }>();

export const enabled = () => loadConfig().local_agents_off !== true;

export function setEnabled(on: boolean): boolean {
  saveConfig({ local_agents_off: !on });
  return enabled();
}

export function localAgentsGate() {
  if (enabled()) return;
  throw new Error(
    'the owner switched off the use of other AI programs on this computer (Settings -> Connections)',
  );
}

export async function listAgents(): Promise<LocalAgent[]> {
  const agents: LocalAgent[] = [];
  for (const program of KNOWN) {
    const { id, name, maker, good_at, resumes } = program;
    const file = locate(id);
    if (!file) continue;
    const remembered = statusCache.get(id);
    const isFresh = remembered?.file === file && Date.now() - remembered.at < YES_HOLDS_MS;
    agents.push({ id, name, maker, good_at, resumes, signed_in: isFresh || (await signedIn(program, file)) });
  }
  for (const own of customAgents()) agents.push({ ...own, maker: '', signed_in: null, custom: true });
  return agents;
}

/** Asks the program itself whether it is signed in. Null if the program can't tell. */
export async function signedIn({ id, status }: KnownProgram, file: string): Promise<boolean | null> {
  forgetStatus(id);
  const answer = status && file ? status.read(await runQuick(file, status.args, STATUS_MS)) : null;
  if (answer) statusCache.set(id, { at: Date.now(), file });
  return answer;
}

export const forgetStatus = (id: string) => void statusCache.delete(id);

export function customAgents(): CustomProgram[] {
  return asRecords(loadConfig().local_agents_custom)
    .filter(({ id, command }) => id && command)
    .slice(0, MOST_CUSTOM)
    .map(({ id, name, command, good_at }) => ({
      id: textOrJson(id),
      name: textOrJson(name || id),
      command: textOrJson(command),
      good_at: textOrJson(good_at),
    }));
}

/** Finds a program by its id. Programs that the owner added take precedence over known ones. */
export const programWith = (id: string): KnownProgram | CustomProgram | undefined =>
  customAgents().find((own) => own.id === id) ?? knownProgram(id);

/** The commands with which jobs start the AI programs. */
export const startedLines = () => [
  ...KNOWN.map(({ id }) => locate(id)),
  ...customAgents().map(({ command }) => command),
];

/** Adds a program that the owner has entered, or replaces the program with the same id. */
export function addCustom(given: Fields) {
  const name = cut(textOrJson(given.name).trim(), 60);
  const command = cut(textOrJson(given.command).trim(), 1000);
  if (!name || !command) throw new Error('a name and a command are needed');
  const words = name.toLowerCase().match(/[a-z0-9]+/g);
  const id = words?.join('-') ?? `program-${Date.now()}`;
  if (knownProgram(id)) throw new Error(`${name} is already known to this app`);

  const others = customAgents().filter((other) => other.id !== id);
  if (others.length >= MOST_CUSTOM) throw new Error(`at most ${MOST_CUSTOM} programs can be added`);
  saveConfig({
    local_agents_custom: [...others, { id, name, command, good_at: cut(textOrJson(given.good_at), 300) }],
  });
}

export function removeCustom(id: string) {
  saveConfig({ local_agents_custom: customAgents().filter((other) => other.id !== id) });
}
