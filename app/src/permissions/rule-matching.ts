// Whether one of the owner's rules speaks of a request.
import { comparedForm, isInside } from '../foundation/real-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import type { PolicyRequest, PolicyRule } from '../shared/records/permission.ts';
import { PATH_KINDS, SAME_AS, TARGET_KINDS, URL_KINDS } from './kind-groups.ts';
import { holdsFor } from './policy-file.ts';
import { originalOf } from './private-copies.ts';

/** Anything by which a shell runs a second command or touches a file beside the first one. */
const SHELL_CHAIN = /[&;|`<>\r\n]|\$\(/;

export const holdsChain = (command: string) => SHELL_CHAIN.test(command);

export function matchesRule(rule: PolicyRule, request: PolicyRequest): boolean {
  const { kind, path, url } = request;
  const { pattern } = rule;
  if (!['*', kind, SAME_AS.get(kind) ?? kind].includes(rule.kind)) return false;
  if (!holdsFor(rule, request.agent_id)) return false;

  if (!pattern) return true;
  if (kind === 'control_session') return pattern === request.session_mode;
  if (TARGET_KINDS.has(kind)) return fitsWildcards(pattern, request.target ?? '', { starStopsAt: '/' });
  if (kind === 'run_command') return coversCommand(rule, (request.command ?? '').trim());
  if (PATH_KINDS.has(kind) && path) return coversPath(pattern, path) || closesOriginal(rule, path);
  if (URL_KINDS.has(kind) && url) return coversAddress(pattern, url);
  return false;
}

/** Allowing a command doesn't allow what is chained to it, unless the owner wrote a chain themselves. */
function coversCommand({ effect, pattern }: PolicyRule, command: string): boolean {
  if (effect === 'allow' && holdsChain(command) && !holdsChain(pattern)) return false;
  return fitsWildcards(pattern, command);
}

/** Without a wildcard the pattern is a place, with all that lies below it. */
function coversPath(pattern: string, path: string): boolean {
  const slashed = pattern.replaceAll('\\', '/');
  if (!holdsWildcard(slashed)) return isInside(path, slashed);
  return fitsWildcards(slashed.replace(/(?<!\/)\/+$/, ''), comparedForm(path), { starStopsAt: '/' });
}

/** Rules that ask or refuse follow their files into a private copy. */
function closesOriginal({ effect, pattern }: PolicyRule, path: string): boolean {
  const original = effect === 'allow' ? undefined : originalOf(path);
  return original !== undefined && coversPath(pattern, original);
}

/** Also as a browser reads it: a missing "/", the usual port or a user name don't make it another site. */
function coversAddress(pattern: string, address: string): boolean {
  if (fitsWildcards(pattern, address)) return true;
  if (!URL.canParse(address)) return false;
  const { protocol, host, pathname, search, hash } = new URL(address);
  return fitsWildcards(pattern, `${protocol}//${host}${pathname}${search}${hash}`);
}
