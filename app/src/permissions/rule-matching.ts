// Tells whether one of the owner's permission rules covers a request.
import { isAbsolute } from 'node:path';
import {
  comparedForm,
  comparedForms,
  exactForm,
  ignoresCase,
  isInside,
  isReallyInside,
  realPath,
} from '../foundation/real-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import { factsOf } from '../shared/action-kinds.ts';
import type { NewRule, PolicyRequest, PolicyRule } from '../shared/records/permission.ts';
import { allowsCommand, forbidsCommand } from './command-patterns.ts';
import { FILE_GROUPS, PATH_KINDS, TARGET_KINDS, URL_KINDS } from './kind-groups.ts';
import { holdsFor } from './policy-file.ts';
import { originalOf } from './private-copies.ts';

/** Whether a rule covers a request. Allow rules must match exactly, deny and ask rules also cover similar requests. */
export function matchesRule(rule: PolicyRule, request: PolicyRequest): boolean {
  if (!holdsFor(rule, request.agent_id)) return false;
  const { kind, path, cwd, dirs = [], url, command = '' } = request;
  const { pattern } = rule;
  const allows = rule.effect === 'allow';
  const namesKind = ['*', kind, factsOf(kind)?.coveredBy ?? kind].includes(rule.kind);

  if (closesGroupOf(rule, request)) {
    if (!pattern || [path, cwd, ...dirs].some((place) => place && closesPath(rule, place))) return true;
    if (path) return false;
  }
  if (!namesKind) return false;

  // a rule that allows viewing all pages covers only web addresses: `view_page` also shows files, and the rule would
  // open the whole disk
  if (!pattern) return !(allows && rule.kind === 'view_page' && !url);
  if (kind === 'control_session') return pattern === request.session_mode;
  if (TARGET_KINDS.has(kind)) {
    const how = { starStopsAt: '/', caseCounts: allows && kind === 'mcp_call' };
    return fitsWildcards(pattern, request.target ?? '', how) && (!allows || allowsFolders(rule, request));
  }
  if (kind === 'run_command') return allows ? allowsLine(rule, request) : forbidsCommand(pattern, command);
  if (PATH_KINDS.has(kind) && path) return (allows ? coversPath : closesPath)(rule, path);
  if (URL_KINDS.has(kind) && url) return coversAddress(pattern, url);
  return false;
}

function allowsLine({ pattern, cwd: folder, whole }: PolicyRule, { command = '', cwd = '' }: PolicyRequest) {
  if (folder !== undefined && realPath(cwd) !== folder) return false;
  return whole ? command === pattern : allowsCommand(pattern, command);
}

/**
 * Whether an allow rule covers the folders of a job: they must lie in the rule's folder or in the places in which the
 * conversation works. A rule without a folder covers every job; one with an empty folder covers a job for which the
 * agent has chosen no folder.
 */
function allowsFolders({ cwd: folder }: PolicyRule, { chosen = [], dirs = [], place = [] }: PolicyRequest) {
  if (folder === undefined || (!folder && !chosen.length)) return true;
  const known = [folder, ...place].filter(Boolean);
  return [...chosen, ...dirs].every((given) => known.some((one) => isReallyInside(given, one)));
}

/** Whether a deny or ask rule may cover a place below `folder`. The request would open that whole folder. */
export function closesBelow(rule: PolicyRule, request: PolicyRequest, folder: string): boolean {
  if (!holdsFor(rule, request.agent_id) || !closesGroupOf(rule, request)) return false;
  const pattern = rule.pattern.replaceAll('\\', '/');
  if (!isAbsolute(pattern)) return pattern.startsWith('**');
  const isOpenEnded = holdsWildcard(pattern);
  const fixed = isOpenEnded
    ? pattern.slice(0, pattern.lastIndexOf('/', pattern.search(/[*?]/)) + 1)
    : pattern;
  return [folder, originalOf(folder) ?? folder].some(
    (place) => isInside(fixed, place) || (isOpenEnded && isInside(place, fixed)),
  );
}

/**
 * The group of action kinds that a deny or ask rule covers besides its own. None for a rule about viewing any page,
 * which doesn't apply to reading files.
 */
export function groupClosedBy({ effect, kind, pattern }: NewRule) {
  if (effect === 'allow' || (kind === 'view_page' && !pattern)) return undefined;
  return FILE_GROUPS.find(({ ruledBy }) => ruledBy.has(kind));
}

function closesGroupOf(rule: PolicyRule, { kind, access }: PolicyRequest): boolean {
  const closed = rule.kind === '*' && rule.effect !== 'allow' ? FILE_GROUPS : [groupClosedBy(rule)];
  return closed.some(
    (group) => group?.covers.has(kind) && !(group.name === 'write_file' && access === 'read'),
  );
}

/**
 * Whether a deny or ask rule covers the path. Such a rule for a folder also applies in a copy of the folder in which an
 * agent works.
 */
function closesPath(rule: PolicyRule, path: string): boolean {
  if (coversPath(rule, path)) return true;
  const original = originalOf(path);
  return original !== undefined && coversPath(rule, original);
}

/** Whether the rule's pattern covers the path. Without a wildcard, also everything below the pattern's path. */
function coversPath({ effect, pattern }: PolicyRule, path: string): boolean {
  const allows = effect === 'allow';
  const slashed = pattern.replaceAll('\\', '/');
  if (!holdsWildcard(slashed)) return (allows ? isReallyInside : isInside)(path, slashed);
  const wanted = slashed.replace(/(?<!\/)\/+$/, '');
  const how = { starStopsAt: '/', caseCounts: allows && !ignoresCase(realPath(path)) };
  if (fitsWildcards(wanted, exactForm(path), how)) return true;
  if (allows) return false;
  const place = whereItLeads(wanted);
  return comparedForms(path).some((form) => fitsWildcards(place, form, how));
}

/** Returns the pattern with links resolved in the part before its first wildcard. */
function whereItLeads(pattern: string): string {
  const end = pattern.lastIndexOf('/', pattern.search(/[*?]/));
  return end > 0 ? comparedForm(pattern.slice(0, end)) + pattern.slice(end) : pattern;
}

/** Whether a pattern covers a web address, as written or without user name, default port and final dot. */
function coversAddress(pattern: string, address: string): boolean {
  if (fitsWildcards(pattern, address)) return true;
  if (!URL.canParse(address)) return false;
  const { protocol, host, pathname, search, hash } = new URL(address);
  return fitsWildcards(pattern, `${protocol}//${host.replace(/\.(?=:|$)/, '')}${pathname}${search}${hash}`);
}
