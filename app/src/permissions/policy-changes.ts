// All functions that change the permission policy. If they refuse a change, they throw an error and write nothing.
import { randomUUID } from 'node:crypto';
import { uptime } from 'node:os';
import { isFolder } from '../foundation/file-errors.ts';
import { realPath } from '../foundation/real-path.ts';
import { platformNow } from '../platform/clock.ts';
import { HOUR_MS } from '../shared/durations.ts';
import {
  EVERY_AGENT,
  type FolderAccess,
  type NewRule,
  type PolicyRule,
  type WorkFolder,
} from '../shared/records/permission.ts';
import { bypassLeft, changePolicy, computerStart, effectiveMode, isMode, loadPolicy } from './policy-file.ts';
import { protectionOf } from './protected-places.ts';

/** Sets the mode for all agents, or only for `agentId`. `hours` limits a bypass for all; 0 has no end. */
export function setMode(mode: string, { hours = 0, agentId = '' } = {}) {
  if (!isMode(mode)) throw new Error(`unknown mode: ${mode}`);
  return changePolicy((policy) => {
    if (agentId) {
      const { [agentId]: _, ...others } = policy.agents;
      return { agents: mode === effectiveMode(policy) ? others : { ...others, [agentId]: { mode } } };
    }
    if (mode !== 'bypass') return { mode, bypass_until: 0, bypass_uptime: undefined };
    return {
      mode,
      previous_mode: policy.mode === 'bypass' ? policy.previous_mode : policy.mode,
      bypass_until: hours > 0 ? platformNow() + hours * HOUR_MS : 0,
      bypass_uptime: hours > 0 ? [uptime(), uptime() + (hours * HOUR_MS) / 1000, computerStart] : undefined,
    };
  });
}

/** Starts a bypass that the owner chose on an approval card. Never shortens a bypass that lasts longer. */
export function allowForHours(hours: number) {
  const policy = loadPolicy();
  const lastsLonger = bypassLeft(policy) > hours * HOUR_MS;
  if (effectiveMode(policy) !== 'bypass' || !lastsLonger) setMode('bypass', { hours });
}

/** Remembers that the owner has approved an MCP server's command line. */
export function confirmStart(digest: string) {
  changePolicy(({ known_starts }) => ({ known_starts: [...new Set([...known_starts, digest])] }));
}

/** Ends a bypass at the sign-out, for the next owner. Never throws, which would stop the sign-out. */
export function endBypass() {
  try {
    if (effectiveMode(loadPolicy()) === 'bypass') setMode('ask');
  } catch (failure) {
    console.error('The bypass could not be ended:', failure);
  }
}

export function setConfine(on: boolean) {
  return changePolicy(() => ({ confine: on }));
}

/**
 * Adds a work folder, without `agentId` for all agents. If the folder was added before, its access is never reduced.
 * `granted` is set if the owner chose "always allow" on an approval card: such a folder doesn't limit agents to their
 * work folders, as one does that the owner adds in the settings.
 */
export function addFolder(
  folder: string,
  options: { access?: FolderAccess; agentId?: string; granted?: true } = {},
) {
  const path = realPath(folder);
  if (!folder || !isFolder(path)) throw new Error('not a folder');
  if (protectionOf(path)) throw new Error('this location is protected and cannot be a work folder');
  const access = knownAccess(options.access);
  const agent_id = options.agentId || EVERY_AGENT;
  return changePolicy(({ folders }) => {
    const known = folders.find((other) => other.agent_id === agent_id && realPath(other.path) === path);
    if (!known) {
      const added: WorkFolder = {
        id: newId('fld'),
        path,
        access,
        agent_id,
        added_at: new Date().toISOString(),
        ...(options.granted && { granted: true }),
      };
      return { folders: [...folders, added] };
    }
    const { granted, ...byHand } = known;
    const kept = granted && options.granted ? known : byHand;
    const widened = access === 'write' ? { ...kept, access } : kept;
    return { folders: folders.map((other) => (other === known ? widened : other)) };
  });
}

export function removeFolder(id: string) {
  return changePolicy(({ folders }) => ({ folders: folders.filter((folder) => folder.id !== id) }));
}

export function setFolderAccess(id: string, access: FolderAccess) {
  return changePolicy(({ folders }) => ({
    folders: folders.map((folder) =>
      folder.id === id ? { ...folder, access: knownAccess(access) } : folder,
    ),
  }));
}

export function addRule({ effect, kind, pattern, cwd, whole, agent_id }: Partial<NewRule>) {
  if (!effect || !['allow', 'ask', 'deny'].includes(effect) || !kind) {
    throw new Error('a rule needs an effect and a kind');
  }
  const added: PolicyRule = {
    id: newId('rule'),
    effect,
    kind: String(kind),
    pattern: String(pattern ?? ''),
    ...(cwd !== undefined && { cwd: String(cwd) }),
    ...(whole === true && { whole }),
    agent_id: String(agent_id || EVERY_AGENT),
    created_at: new Date().toISOString(),
  };
  const isSame = (rule: PolicyRule) =>
    (['effect', 'kind', 'pattern', 'cwd', 'whole', 'agent_id'] as const).every(
      (field) => rule[field] === added[field],
    );
  return changePolicy(({ rules }) => ({ rules: rules.some(isSame) ? rules : [...rules, added] }));
}

export function removeRule(id: string) {
  return changePolicy(({ rules }) => ({ rules: rules.filter((rule) => rule.id !== id) }));
}

const newId = (prefix: string) => `${prefix}_${randomUUID().slice(0, 8)}`;

const knownAccess = (access: unknown): FolderAccess => (access === 'write' ? 'write' : 'read');
