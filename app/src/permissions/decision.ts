// Decides every request of an agent: allow, ask the owner, or deny, each with a reason.
//
// Some requests need the owner's approval in every mode: changes to files that programs run because of their name or
// folder (`guarded-files.ts`) or that this app starts (`local-actions/started-files.ts`), and commands that may do harm
// (`command-guard.ts`). The owner can permanently allow only what is on a list of harmless things (`known-commands.ts`,
// `documents.ts`).
import { holdsWildcard } from '../foundation/wildcards.ts';
import { factsOf } from '../shared/action-kinds.ts';
import type {
  Decision,
  PermissionMode,
  PermissionPolicy,
  PolicyRequest,
  PolicyRule,
  PolicyVerdict,
  Protection,
} from '../shared/records/permission.ts';
import { dangerous } from './command-guard.ts';
import { acceptsEdits, folderAccess, isPageAtAddress, outsideWorkFolders } from './confinement.ts';
import { fileGuard, type FileUse } from './guarded-files.ts';
import { CHANGES_MACHINE, CONTENT_KINDS, READ_KINDS, RISKY_FILE_KINDS, WRITE_KINDS } from './kind-groups.ts';
import { readsLogins } from './named-files.ts';
import { effectiveMode, holdsFor, loadPolicy, readPolicy } from './policy-file.ts';
import { holdsProtectedPlace, protectionOf } from './protected-places.ts';
import { closesBelow, matchesRule } from './rule-matching.ts';

type Judgement = Omit<PolicyVerdict, 'mode'>;

const ALWAYS_ASKS = {
  sensitive: 'a protected location always asks',
  logins: 'a file that may hold logins always asks',
  commands: 'a file that some program runs or takes its commands from always asks',
} as const;

/** Decides a request by the owner's present policy. Of several files, the strictest decision counts. */
export function decide(request: PolicyRequest): PolicyVerdict {
  const { policy, failure } = readPolicy();
  const mode = effectiveMode(policy, request.agent_id);
  if (failure && !factsOf(request.kind)?.neverAsked)
    return { ...deny("the owner's permissions can't be read on this computer right now"), mode };
  const strictest = [request, ...readingsOfSources(request)]
    .map((part) => judge(policy, mode, part))
    .reduce((held, other) => (strictness(other) > strictness(held) ? other : held));
  return { ...strictest, mode };
}

/** Whether an ask rule covers this request for one file, but not the `approved` request for the folder around it. */
export function requiresSeparateApproval(request: PolicyRequest, approved: PolicyRequest): boolean {
  return loadPolicy().rules.some(
    (rule) => rule.effect === 'ask' && matchesRule(rule, request) && !matchesRule(rule, approved),
  );
}

/** Whether the request gives another AI program a folder in which some places are closed to agents. */
export function holdsClosedPlace(request: PolicyRequest, policy?: PermissionPolicy): boolean {
  const { kind, cwd, dirs = [] } = request;
  if (kind !== 'agent_run') return false;
  const { rules } = policy ?? loadPolicy();
  return [...(cwd ? [cwd] : []), ...dirs].some(
    (folder) => holdsProtectedPlace(folder) || rules.some((rule) => closesBelow(rule, request, folder)),
  );
}

/** The protection of the request's folders or of its file; "" if they have none. */
export function protectionFor(request: PolicyRequest, policy = loadPolicy()): Protection | '' {
  const { kind, path, cwd, dirs = [] } = request;
  const places = [path, cwd, ...dirs].map(protectionOf);
  const ofPlace = (['app_data', 'sensitive'] as const).find((protection) => places.includes(protection));
  if (ofPlace) return ofPlace;
  const use = fileUseOf(kind);
  if (!path || !use) return '';
  if (use === 'write' && request.is_started) return 'commands';
  return fileGuard(openedByHand(request, policy), use)(path) ?? '';
}

/** How a kind of request uses a file. */
export function fileUseOf(kind: string): FileUse | undefined {
  if (RISKY_FILE_KINDS.has(kind)) return 'write';
  return CONTENT_KINDS.has(kind) ? 'read' : undefined;
}

export function openedByHand({ agent_id, place = [] }: PolicyRequest, { folders }: PermissionPolicy) {
  return [...place, ...folders.filter((folder) => holdsFor(folder, agent_id)).map(({ path }) => path)];
}

/** Always allows harmless kinds. Else the order matters: first all checks that deny, then those that always ask. */
function judge(policy: PermissionPolicy, mode: PermissionMode, request: PolicyRequest): Judgement {
  const harmless = factsOf(request.kind)?.neverAsked;
  if (harmless) return allow(harmless);

  const firstRule = (effect: Decision) =>
    policy.rules.find((rule) => rule.effect === effect && matchesRule(rule, request));
  const protection = protectionFor(request, policy);

  const denyRule = firstRule('deny');
  if (denyRule) return { ...deny('a deny rule matches'), rule: denyRule };
  if (protection === 'app_data') {
    const refusal = deny("the desktop app's own data (it holds your sign-in) is never open to agents");
    return { ...refusal, protected: 'app_data' };
  }
  const wouldChange = mode === 'read_only' && readOnlyRefusal(request);
  if (wouldChange) return deny(wouldChange);
  const outside = outsideWorkFolders(policy, request);
  if (outside) return { ...deny(outside), confined: true };

  if (protection) return { ...ask(ALWAYS_ASKS[protection]), protected: protection };
  if (dangerous(request.risk)) return { ...ask('this command can destroy things'), risk: request.risk };
  if (request.new_start) return ask('the owner has not confirmed the command line of this MCP server');
  if (request.no_undo) return ask('replacing a file over 50 MB cannot be undone');
  if (holdsClosedPlace(request, policy)) return ask('a folder of this job holds a place that is closed');
  const askRule = firstRule('ask');
  if (askRule) return { ...ask('an ask rule matches'), rule: askRule };

  const allowRule = policy.rules.find(
    (rule) =>
      rule.effect === 'allow' && matchesRule(rule, request) && !showsUnforeseenLogins(rule, request, policy),
  );
  if (allowRule) return { ...allow('an allow rule matches'), rule: allowRule };
  return byMode(policy, mode, request);
}

/** Whether an allow rule covers only a command's beginning, and the rest names a file with logins: "cat .env". */
function showsUnforeseenLogins(rule: PolicyRule, request: PolicyRequest, policy: PermissionPolicy): boolean {
  const { kind, command = '', cwd = '' } = request;
  return (
    kind === 'run_command' &&
    !rule.whole &&
    holdsWildcard(rule.pattern) &&
    readsLogins(command, cwd, openedByHand(request, policy))
  );
}

function readOnlyRefusal(request: PolicyRequest): string {
  const refusal = 'this computer is set to read-only for agents';
  if (CHANGES_MACHINE.has(request.kind) && !listsTools(request)) return refusal;
  const mayWrite = request.kind === 'agent_run' && request.access !== 'read';
  return mayWrite ? `${refusal}: another AI may only read here (access "read")` : '';
}

/** The decision by the permission mode, for requests that no rule covers. */
function byMode(policy: PermissionPolicy, mode: PermissionMode, request: PolicyRequest): Judgement {
  if (mode === 'bypass') return allow('bypass mode is on');
  if (listsTools(request)) return allow('listing the tools of an MCP server the owner set up');

  const folder_access = folderAccess(policy, request, request.path);
  if (folder_access && READ_KINDS.has(request.kind))
    return { ...allow('inside a work folder'), folder_access };
  if (mode === 'accept_edits') {
    if (request.own_network) return ask("this download comes from the owner's own network");
    if (folder_access === 'write' && WRITE_KINDS.has(request.kind)) {
      return acceptsEdits(policy, request)
        ? { ...allow('edits inside a work folder are accepted'), folder_access }
        : ask('in a folder above projects only changes of documents are accepted');
    }
    if (isPageAtAddress(request)) return allow('a page served by this computer');
  }
  return ask(
    folder_access ? 'inside a work folder, but this mode asks before changing files' : 'no rule covers this',
  );
}

/** Makes a request to read for each source file of an action, even if the action itself writes another file. */
function readingsOfSources({ kind, agent_id, place, sources = [] }: PolicyRequest): PolicyRequest[] {
  return sources.map((path) => ({ kind: READ_KINDS.has(kind) ? kind : 'read_file', agent_id, place, path }));
}

/** Of two equal decisions, the one about a protected place is stricter: its approval card has no "always allow". */
function strictness(judgement: Judgement): number {
  return { allow: 0, ask: 2, deny: 4 }[judgement.decision] + (judgement.protected ? 1 : 0);
}

/** Whether the request only lists a server's tools: its target is "server:". A tool's name may end in a colon too. */
const listsTools = ({ kind, target = '' }: PolicyRequest) => kind === 'mcp_call' && /^[^:]*:$/.test(target);

const allow = (reason: string): Judgement => ({ decision: 'allow', reason });
const ask = (reason: string): Judgement => ({ decision: 'ask', reason });
const deny = (reason: string): Judgement => ({ decision: 'deny', reason });
