// The standing answers a card offers ("allow, and stop asking for this site"), and what choosing one writes.
import { dirname } from 'node:path';
import { isReallyInside, realPath } from '../foundation/real-path.ts';
import { holdsWildcard } from '../foundation/wildcards.ts';
import type { PolicyRequest, PolicyVerdict, RememberOption } from '../shared/records/permission.ts';
import { dangerous } from './command-guard.ts';
import { commandPrefix, harmlessPrefix } from './command-patterns.ts';
import { isPageAtAddress } from './confinement.ts';
import { holdsClosedPlace } from './decision.ts';
import { FOLDER_KINDS, PATH_KINDS, WHOLE_KINDS, WRITE_KINDS } from './kind-groups.ts';
import { addFolder, addRule } from './policy-changes.ts';
import { protectionOf } from './protected-places.ts';
import { groupClosedBy } from './rule-matching.ts';

/**
 * A protected place, a dangerous command, a job above a closed place and what can't be undone ask every time: their
 * cards offer neither a grant nor bypass.
 */
export function alwaysAsks(request: PolicyRequest, verdict: PolicyVerdict): boolean {
  const { risk, no_undo } = request;
  return Boolean(verdict.protected ?? no_undo) || dangerous(risk) || holdsClosedPlace(request);
}

/** The narrowest first. None is made from a text that holds a wildcard: it would cover more than the card shows. */
export function rememberOptions(request: PolicyRequest): RememberOption[] {
  const { kind, path, command, target, url } = request;
  const rule = (id: Exclude<RememberOption['id'], 'folder'>, text: string, ending = ''): RememberOption[] =>
    text && !holdsWildcard(text)
      ? [{ id, type: 'rule', rule: { effect: 'allow', kind, pattern: text + ending } }]
      : [];

  if (PATH_KINDS.has(kind) && path) return folderOffer(kind, path);
  if (kind === 'run_command' && command?.trim()) return commandOffers(command, request.cwd);
  if (kind === 'agent_run' && target) return jobOffers(request, target);
  if (kind === 'mcp_call' && target)
    return [...rule('tool', target), ...rule('server', target.split(':')[0] ?? '', ':*')];
  if (kind === 'open_url' && url) return rule('site', siteOf(url), '/*');
  if (WHOLE_KINDS.has(kind) || isPageAtAddress(request)) {
    return [{ id: 'kind', type: 'rule', rule: { effect: 'allow', kind, pattern: '' } }];
  }
  return [];
}

/** Writes a grant for the agent that asked. */
export function remember(option: RememberOption, { agent_id }: Pick<PolicyRequest, 'agent_id'>) {
  if (option.type === 'rule') return addRule({ ...option.rule, agent_id });
  // It was a real path when the card showed it. A link put there since would grant a folder the owner never saw.
  if (realPath(option.folder) !== option.folder) throw new Error('not a folder');
  return addFolder(option.folder, { access: option.access, agentId: agent_id, granted: true });
}

/** "Never allow": refuses the agent what the first offer would have allowed, without one the whole kind. */
export function refuseForGood(request: PolicyRequest, pattern = refusalPattern(request)) {
  const kind = refusedKind(request, pattern);
  addRule({ effect: 'deny', kind, pattern, agent_id: request.agent_id });
  return { kind, pattern };
}

/** A refused download closes its folder to all writing, so card and rule speak of writing. */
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
 * The line as it was read, in its folder: elsewhere the same words may run another program. What only reads may also be
 * allowed by its beginning.
 */
function commandOffers(command: string, folder = ''): RememberOption[] {
  const rule = { effect: 'allow', kind: 'run_command' } as const;
  const cwd = realPath(folder);
  const { prefix, isBoundToFolder } = harmlessPrefix(command);
  const beginning = { ...rule, pattern: `${prefix}*`, ...(isBoundToFolder && { cwd }) };
  return [
    { id: 'command', type: 'rule', rule: { ...rule, pattern: command, cwd, whole: true } },
    ...(prefix ? [{ id: 'beginning', type: 'rule', rule: beginning } as const] : []),
  ];
}

/** For the folder on the card. One rule can't speak of several that lie apart. */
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
