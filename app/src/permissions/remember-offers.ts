// Makes the choices for "always allow" and "never allow" on an approval card, and adds the rules for the chosen one.
import { dirname } from 'node:path';
import { isReallyInside, realPath } from '../foundation/real-path.ts';
import { holdsWildcard } from '../foundation/wildcards.ts';
import type { PolicyRequest, PolicyVerdict, RememberOption } from '../shared/records/permission.ts';
import { dangerous } from './command-guard.ts';
import { commandPrefix, harmlessPrefix } from './command-patterns.ts';
import { isPageAtAddress } from './confinement.ts';
import { holdsClosedPlace } from './decision.ts';
import { FOLDER_KINDS, PATH_KINDS, WHOLE_KINDS, WRITE_KINDS } from './kind-groups.ts';
import { readsLogins } from './named-files.ts';
import { addFolder, addRule } from './policy-changes.ts';
import { protectionOf } from './protected-places.ts';
import { groupClosedBy } from './rule-matching.ts';

/**
 * Whether the request's approval card offers neither "always allow" nor a bypass: for protected places, dangerous
 * commands, changes without undo, and jobs in a folder that contains a place closed to agents.
 */
export function alwaysAsks(request: PolicyRequest, verdict: PolicyVerdict): boolean {
  const { risk, no_undo } = request;
  return Boolean(verdict.protected ?? no_undo) || dangerous(risk) || holdsClosedPlace(request);
}

/** The "always allow" choices, the narrowest first. None for a text with a wildcard: its rule would cover too much. */
export function rememberOptions(request: PolicyRequest): RememberOption[] {
  const { kind, path, command, target, url } = request;
  const rule = (id: Exclude<RememberOption['id'], 'folder'>, text: string, ending = ''): RememberOption[] =>
    text && !holdsWildcard(text)
      ? [{ id, type: 'rule', rule: { effect: 'allow', kind, pattern: text + ending } }]
      : [];

  if (PATH_KINDS.has(kind) && path) return folderOffer(kind, path);
  if (kind === 'run_command' && command?.trim()) return commandOffers(command, request);
  if (kind === 'agent_run' && target) return jobOffers(request, target);
  if (kind === 'mcp_call' && target)
    return [...rule('tool', target), ...rule('server', target.split(':')[0] ?? '', ':*')];
  if (kind === 'open_url' && url) return rule('site', siteOf(url), '/*');
  const wholeKind = { type: 'rule', rule: { effect: 'allow', kind, pattern: '' } } as const;
  if (isPageAtAddress(request)) return [{ id: 'local_pages', ...wholeKind }];
  return WHOLE_KINDS.has(kind) ? [{ id: 'kind', ...wholeKind }] : [];
}

/** Adds the rule or folder that the owner chose, for the agent that asked. */
export function remember(option: RememberOption, { agent_id }: Pick<PolicyRequest, 'agent_id'>) {
  if (option.type === 'rule') return addRule({ ...option.rule, agent_id });
  // if the folder was replaced by a link since the card was shown, the owner would allow another folder than they saw
  if (realPath(option.folder) !== option.folder) throw new Error('not a folder');
  return addFolder(option.folder, { access: option.access, agentId: agent_id, granted: true });
}

/**
 * Carries out "never allow": forbids what the narrowest "always allow" choice would allow. If there is no such choice,
 * forbids all actions of the request's kind.
 */
export function refuseForGood(request: PolicyRequest, pattern = refusalPattern(request)) {
  const kind = refusedKind(request, pattern);
  addRule({ effect: 'deny', kind, pattern, agent_id: request.agent_id });
  return { kind, pattern };
}

/**
 * The kind of action that "never allow" forbids. It may cover more than the request: after a refused download, all
 * writing in its folder is forbidden.
 */
export function refusedKind({ kind }: PolicyRequest, pattern: string): string {
  return groupClosedBy({ effect: 'deny', kind, pattern })?.name ?? kind;
}

export function refusalPattern(request: PolicyRequest): string {
  if (request.kind === 'run_command') {
    const prefix = commandPrefix(request.command ?? '');
    return prefix && !holdsWildcard(prefix) ? `${prefix}*` : '';
  }
  const [offer] = rememberOptions({ ...request, chosen: [] });
  return offer?.type === 'folder' ? offer.folder : (offer?.rule.pattern ?? '');
}

/**
 * The "always allow" choices for a command. The first is the exact line in its folder, since elsewhere the same words
 * may run another program. A command that only reads can also be allowed by its beginning.
 */
function commandOffers(command: string, { cwd: folder = '', place = [] }: PolicyRequest): RememberOption[] {
  const rule = { effect: 'allow', kind: 'run_command' } as const;
  const cwd = realPath(folder);
  const { prefix, isBoundToFolder } = harmlessPrefix(command);
  const beginning = { ...rule, pattern: `${prefix}*`, ...(isBoundToFolder && { cwd }) };
  return [
    { id: 'command', type: 'rule', rule: { ...rule, pattern: command, cwd, whole: true } },
    ...(prefix && !readsLogins(command, folder, place)
      ? [{ id: 'beginning', type: 'rule', rule: beginning } as const]
      : []),
  ];
}

/**
 * The "always allow" choices for a job of another AI program. None unless one of its folders contains all others: a
 * rule can name only one.
 */
function jobOffers({ kind, chosen = [] }: PolicyRequest, target: string): RememberOption[] {
  const [cwd = '', ...others] = chosen.map((folder) => realPath(folder));
  if (holdsWildcard(target) || !others.every((folder) => isReallyInside(folder, cwd))) return [];
  return [{ id: 'agent', type: 'rule', rule: { effect: 'allow', kind, pattern: target, cwd } }];
}

function folderOffer(kind: string, path: string): RememberOption[] {
  const folder = FOLDER_KINDS.has(kind) ? realPath(path) : dirname(realPath(path));
  if (protectionOf(folder) || holdsWildcard(folder)) return [];
  return [{ id: 'folder', type: 'folder', folder, access: WRITE_KINDS.has(kind) ? 'write' : 'read' }];
}

function siteOf(address: string): string {
  if (!URL.canParse(address)) return '';
  const { protocol, host } = new URL(address);
  return host && `${protocol}//${host}`;
}
