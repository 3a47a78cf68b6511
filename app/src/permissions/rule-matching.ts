// Whether one of the owner's rules speaks of a request.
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
import type { NewRule, PolicyRequest, PolicyRule } from '../shared/records/permission.ts';
import { allowsCommand, closesCommand } from './command-patterns.ts';
import { FILE_GROUPS, PATH_KINDS, SAME_AS, TARGET_KINDS, URL_KINDS } from './kind-groups.ts';
import { holdsFor } from './policy-file.ts';
import { originalOf } from './private-copies.ts';

/** What allows is read narrowly, what denies or asks widely. */
export function matchesRule(rule: PolicyRule, request: PolicyRequest): boolean {
  if (!holdsFor(rule, request.agent_id)) return false;
  const { kind, path, cwd, dirs = [], url, command = '' } = request;
  const { pattern } = rule;
  const allows = rule.effect === 'allow';
  const namesKind = ['*', kind, SAME_AS.get(kind) ?? kind].includes(rule.kind);

  if (closesGroupOf(rule, request)) {
    if (!pattern || [path, cwd, ...dirs].some((place) => place && closesPath(rule, place))) return true;
    if (path) return false;
  }
  if (!namesKind) return false;

  // Allowing all pages is offered for a page at an address. For files it would open the whole disk.
  if (!pattern) return !(allows && rule.kind === 'view_page' && !url);
  if (kind === 'control_session') return pattern === request.session_mode;
  if (TARGET_KINDS.has(kind)) {
    const how = { starStopsAt: '/', caseCounts: allows && kind === 'mcp_call' };
    return fitsWildcards(pattern, request.target ?? '', how) && (!allows || allowsFolders(rule, request));
  }
  if (kind === 'run_command') return allows ? allowsLine(rule, request) : closesCommand(pattern, command);
  if (PATH_KINDS.has(kind) && path) return (allows ? coversPath : closesPath)(rule, path);
  if (URL_KINDS.has(kind) && url) return coversAddress(pattern, url);
  return false;
}

function allowsLine({ pattern, cwd: folder, whole }: PolicyRule, { command = '', cwd = '' }: PolicyRequest) {
  if (folder !== undefined && realPath(cwd) !== folder) return false;
  return whole ? command === pattern : allowsCommand(pattern, command);
}

/** What the owner or this app chose for a job needs no rule, unless the agent named a folder when they were asked. */
function allowsFolders({ cwd: folder }: PolicyRule, { chosen = [], dirs = [], place = [] }: PolicyRequest) {
  if (folder === undefined || (!folder && !chosen.length)) return true;
  const known = [folder, ...place].filter(Boolean);
  return [...chosen, ...dirs].every((given) => known.some((one) => isReallyInside(given, one)));
}

/** Whether a rule that denies or asks may name a place somewhere below a folder that the request hands over whole. */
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

/** The group of kinds that a rule closes beside its own. A rule for all pages is about pages, not about files. */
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

/** Rules that ask or refuse follow their files into a private copy. */
function closesPath(rule: PolicyRule, path: string): boolean {
  if (coversPath(rule, path)) return true;
  const original = originalOf(path);
  return original !== undefined && coversPath(rule, original);
}

/** Without a wildcard the pattern is a place, with all that lies below it. */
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

/** The folder before a pattern's first wildcard may be a link, and paths are compared by where they lead. */
function whereItLeads(pattern: string): string {
  const end = pattern.lastIndexOf('/', pattern.search(/[*?]/));
  return end > 0 ? comparedForm(pattern.slice(0, end)) + pattern.slice(end) : pattern;
}

/** Also as a browser reads it: a missing "/", the usual port, a last dot or a user name don't make it another site. */
function coversAddress(pattern: string, address: string): boolean {
  if (fitsWildcards(pattern, address)) return true;
  if (!URL.canParse(address)) return false;
  const { protocol, host, pathname, search, hash } = new URL(address);
  return fitsWildcards(pattern, `${protocol}//${host.replace(/\.(?=:|$)/, '')}${pathname}${search}${hash}`);
}
