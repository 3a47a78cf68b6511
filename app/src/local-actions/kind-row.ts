/**
 * A row (`KindRow`) has the functions that define one kind of action. Each row is in its executor's file; `kinds.ts`
 * lists all rows.
 */
import { resolve } from 'node:path';
import { withHome } from '../foundation/home-word.ts';
import { serverOf, usualPath } from '../foundation/network-path.ts';
import { textOrJson } from '../foundation/outside-values.ts';
import { realPath, writtenForm } from '../foundation/real-path.ts';
import type { LocalFacts } from '../shared/records/action.ts';
import type { ApprovalView } from '../shared/records/approval.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import type { RenderedVideo } from '../shared/records/video.ts';
import type { OutboxAction, Outcome } from './outbox-action.ts';
import type { ResourceKey } from './resource-locks.ts';

type Soon<Value> = Value | Promise<Value>;

/** The functions are called in this order. If one throws, the action fails and the agent reads the message. */
export interface KindRow {
  /** What no other action may use during the effect, such as a file. Locked only after the owner was asked. */
  keys?(action: OutboxAction): ResourceKey[];
  /** The facts that the policy judges. `place`: the paths that the owner picked for the conversation's work. */
  request?(
    action: OutboxAction,
    place: readonly string[],
  ): Soon<Omit<PolicyRequest, 'kind' | 'agent_id' | 'agent_name' | 'place'>>;
  /** What the action touches, in full and without translated words. By default the request's path. */
  subject?(asked: Asked): string;
  /** Further details for the card, if the owner is asked. Add new notes to `shared/approval-notes.ts`. */
  card?(
    asked: Asked,
  ): Soon<Pick<ApprovalView, 'detail' | 'change' | 'starts' | 'note_keys' | 'protected_run' | 'run'>>;
  /** Files that the request depends on. If one of them changes, the owner's answer no longer counts. */
  dependsOn?(asked: Asked): string[];
  /**
   * The folder in which the action changes files. Before that, the work folder around it gets a restore point, as do
   * the folders that the request names. Empty if only the latter are known, undefined if no files change.
   */
  changedFolder?(asked: Asked): string | undefined;
  execute(allowed: Allowed): Promise<ActionResult>;
}

/** A row for kinds of action that ask the owner in their own way: a control session asks once for all its steps. */
export interface SelfDecidedRow {
  keys(action: OutboxAction): ResourceKey[];
  subject(action: OutboxAction): string;
  /** The action begins without an approval card. After a crash nobody knows how much of it was done. */
  actsAtOnce?: true;
  /** The action gets no row of its own in the activity log; its control session has one. */
  leavesNoRow?: true;
  handle(action: OutboxAction, signal: AbortSignal): Promise<Outcome>;
}

/** A row whose code is loaded when the kind is first used. */
export function lateRow(load: () => Promise<Omit<KindRow, 'keys'>>): KindRow {
  let row: KindRow | undefined;
  return {
    request: async (action, place) => (row = await load()).request?.(action, place) ?? {},
    subject: (asked) => row?.subject?.(asked) ?? asked.request.path ?? '',
    card: (asked) => row?.card?.(asked) ?? {},
    changedFolder: (asked) => row?.changedFolder?.(asked),
    execute: async (allowed) => (await load()).execute(allowed),
  };
}

export interface Asked {
  action: OutboxAction;
  /** The request as judged and shown. Effects take path, address or command from here, never from the payload. */
  request: PolicyRequest;
  /** The real path of the file or folder when the request was judged. Effects open it through `placeToOpen`. */
  judgedPlace?: string;
  /** An earlier action of the conversation may still change the same file. */
  isBehind?: boolean;
}

export interface Allowed extends Asked {
  /** Aborted when the action service stops. */
  signal: AbortSignal;
  /** The owner chose on the approval card to run this one command outside the sandbox. */
  unprotected: boolean;
}

/** An action's result. All fields except `_local` are sent to the agent. */
export interface ActionResult extends Record<string, unknown> {
  _local?: LocalFacts & { video?: RenderedVideo };
  /** The action was stopped before it finished. */
  cancelled?: boolean;
  cancel_reason?: string;
}

/** How long an agent can wait for the answer of an AI program, its sign-in or an MCP server, in seconds. */
export const LONGEST_WAIT_SECONDS = 280;

/** The most characters that an executor returns in one field. */
export const MAX_TEXT_RESULT = 100_000;

/** Makes a payload's path absolute; undefined when the agent named none. "~" means the home folder. */
export function absolutePath(named: unknown): string | undefined {
  const path = textOrJson(named);
  return path ? resolve(usualPath(withHome(path))) : undefined;
}

/** The file or folder that a request is about, as the agent named it; empty when the agent named none. */
export const namedPlace = ({ path, cwd }: PolicyRequest) => path ?? cwd ?? '';

/**
 * Whether a place is the judged one. A path to another computer wasn't resolved when it was judged, so its letter case
 * may differ.
 */
const isSamePlace = (place: string, judged: string) =>
  place === judged || (serverOf(place) !== '' && writtenForm(place) === writtenForm(judged));

/** Where a program changes files: its working folder, or else the first place picked for the conversation, if any. */
export const programFolder = ({ request: { cwd, place } }: Asked) => cwd || place?.[0] || '';

/** Returns the real path that was judged. Call just before the effect: throws if a link has changed meanwhile. */
export function placeToOpen({ request, judgedPlace }: Asked): string {
  const path = namedPlace(request);
  if (!path) throw new Error('path is required');
  const place = realPath(path);
  if (!isSamePlace(place, judgedPlace ?? ''))
    throw new Error(`${path} leads somewhere else now; nothing was done`);
  return place;
}
