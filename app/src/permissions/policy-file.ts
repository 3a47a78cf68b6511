// Reads and writes the file with the owner's permission policy. Not cached, so each decision uses the latest one.
import { uptime } from 'node:os';
import { join } from 'node:path';
import { policyChanged } from '../foundation/event-hub.ts';
import { errorCode } from '../foundation/file-errors.ts';
import { changeJson, readJsonOrFailure, setAside } from '../foundation/json-file.ts';
import { openNetworkPlaces } from '../foundation/network-path.ts';
import { asFields, asList, asRecords, type Fields } from '../foundation/outside-values.ts';
import { onThisClock, platformNow } from '../platform/clock.ts';
import {
  confines,
  EVERY_AGENT,
  MODES,
  POLICY_BROKEN,
  type PermissionMode,
  type PermissionPolicy,
  type PolicyRule,
  type PolicyView,
  type PublicPolicy,
  type WorkFolder,
} from '../shared/records/permission.ts';
import { protectProfile } from './protected-places.ts';

/** When the computer was started, in seconds since 1970, to see whether that was after the policy was saved. */
export const computerStart = Date.now() / 1000 - uptime();
/** Two measurements of the same start may differ by this many seconds, since clocks are adjusted. */
const SAME_START_S = 60;

let file = '';

/** Sets the policy's file. Also keeps agents out of the profile folder, where it is stored. */
export function openPolicy(profileFolder: string) {
  file = join(profileFolder, 'permissions.json');
  protectProfile(profileFolder);
  openNetworkPlaces(() => loadPolicy().folders.map(({ path }) => path));
}

/** Never fails: if the file can't be read, returns the default policy. Before anything is allowed, use `readPolicy`. */
export const loadPolicy = (): PermissionPolicy => readPolicy().policy;

/** Reads the policy. If the file exists but can't be read, returns a `failure` and the default policy. */
export function readPolicy(): { policy: PermissionPolicy; failure?: unknown } {
  const { value, failure, broken } = readJsonOrFailure(file);
  if (broken || (value !== undefined && !isRecord(value))) {
    const damage = Object.assign(new Error('permissions.json is damaged'), { code: POLICY_BROKEN });
    return { policy: asPolicy(undefined), failure: damage };
  }
  return { policy: asPolicy(value), failure };
}

/** Writes the fields that `change` returns and keeps all others. Then fires `policyChanged`. */
export function changePolicy(
  change: (policy: PermissionPolicy) => Partial<PermissionPolicy>,
): PermissionPolicy {
  // a damaged file may still contain all the owner's rules, so it must not be overwritten
  const { failure } = readPolicy();
  if (failure) throw failure;
  const changed = changeJson(file, (stored) => {
    const policy = asPolicy(stored);
    return { ...policy, ...change(policy) };
  });
  policyChanged.tell();
  return changed;
}

/** Replaces a damaged file by the default policy and keeps it under another name. A valid one stays. */
export function beginAnew() {
  if (errorCode(readPolicy().failure) === POLICY_BROKEN) setAside(file);
  changePolicy(() => ({}));
}

/** The mode that applies to an agent. Without `agentId`, the mode of all agents that have none of their own. */
export function effectiveMode(policy: PermissionPolicy, agentId = '', now = platformNow()): PermissionMode {
  const own = policy.agents[agentId]?.mode;
  if (agentId && isMode(own)) return own;
  const bypassEnded = policy.mode === 'bypass' && !(bypassLeft(policy, now) >= 0);
  if (!bypassEnded) return policy.mode;
  return policy.previous_mode === 'bypass' ? 'ask' : policy.previous_mode;
}

/**
 * The milliseconds until the bypass ends: by the platform's clock or by the computer's uptime, whichever comes first.
 * Negative after a restart, `Infinity` for a bypass without an end.
 */
export function bypassLeft({ bypass_until, bypass_uptime }: PermissionPolicy, now = platformNow()): number {
  if (!bypass_until) return Infinity;
  const [from = 0, until = Infinity, start = computerStart] = asList(bypass_uptime).map(Number);
  const running = uptime();
  const isAnotherStart = running < from || Math.abs(start - computerStart) > SAME_START_S;
  return isAnotherStart ? -1 : Math.min(bypass_until - now, (until - running) * 1000);
}

/** The policy for the settings. Throws if the file can't be read, which mustn't look like a policy without rules. */
export function policyView(now = platformNow()): PolicyView {
  const { policy, failure } = readPolicy();
  if (failure) throw failure;
  const left = bypassLeft(policy, now);
  const isCutShort = policy.bypass_until - now - left > 5000;
  const bypass_until = isCutShort ? Date.now() + Math.max(left, 0) : onThisClock(policy.bypass_until);
  return { ...policy, bypass_until, effective_mode: effectiveMode(policy, '', now), modes: [...MODES] };
}

export function publicView(now = platformNow()): PublicPolicy {
  const policy = loadPolicy();
  const mode = effectiveMode(policy, '', now);
  return {
    mode,
    bypass_until: mode === 'bypass' ? policy.bypass_until : 0,
    confined_to_work_folders: policy.confine && policy.folders.some(confines),
    work_folders: policy.folders.map(({ path, access, agent_id }) => ({ path, access, agent_id })),
  };
}

export const isMode = (value: unknown): value is PermissionMode => MODES.some((mode) => mode === value);

/** Whether a folder or a rule of the policy applies to this agent. */
export const holdsFor = (entry: { agent_id: string }, agentId: string) =>
  entry.agent_id === EVERY_AGENT || entry.agent_id === agentId;

/** Checks the stored fields, since owners may edit the file. Keeps unknown fields, which a later version may know. */
function asPolicy(stored: unknown): PermissionPolicy {
  const fields = asFields(stored);
  return {
    version: 1,
    ...fields,
    mode: isMode(fields.mode) ? fields.mode : 'ask',
    previous_mode: isMode(fields.previous_mode) ? fields.previous_mode : 'ask',
    bypass_until: Number(fields.bypass_until) || 0,
    confine: stored === undefined || fields.confine === true,
    folders: asRecords(fields.folders)
      .filter(({ path }) => path)
      .map(asFolder),
    rules: asRecords(fields.rules)
      .filter(({ effect, kind }) => effect && kind)
      .map(asRule),
    agents: asFields(fields.agents) as PermissionPolicy['agents'],
    known_starts: asList(fields.known_starts).map(String),
  };
}

const isRecord = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value);

function asFolder(fields: Fields): WorkFolder {
  const access = fields.access === 'write' ? 'write' : 'read';
  return { ...fields, path: String(fields.path), access, agent_id: agentOf(fields) } as WorkFolder;
}

function asRule(fields: Fields): PolicyRule {
  return { ...fields, pattern: String(fields.pattern ?? ''), agent_id: agentOf(fields) } as PolicyRule;
}

const agentOf = ({ agent_id }: Fields) => String(agent_id || EVERY_AGENT);
