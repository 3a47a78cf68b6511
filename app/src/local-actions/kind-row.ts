/** All that differs between one kind of action and another. A row stands in its executor's file and is listed in `kinds.ts`. */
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

/** In the order in which they are asked. Where one fails, the action fails and the agent reads the message. */
export interface KindRow {
  /** What its effect may not share with another one. The owner is asked before its turn. */
  keys?(action: OutboxAction): ResourceKey[];
  /** What the policy judges. `place` is what the asking conversation picked for its work. */
  request?(
    action: OutboxAction,
    place: readonly string[],
  ): Soon<Omit<PolicyRequest, 'kind' | 'agent_id' | 'agent_name' | 'place'>>;
  /** What is touched, whole and without words of any language; the request's path when left out. */
  subject?(asked: Asked): string;
  /** What else the owner must see; asked only when there is a card. */
  card?(
    asked: Asked,
  ): Soon<Pick<ApprovalView, 'detail' | 'change' | 'starts' | 'note_keys' | 'protected_run' | 'run'>>;
  /** The files that the request rests on. An answer about it doesn't hold once one of them has changed. */
  restsOn?(asked: Asked): string[];
  /** Where it changes files. The work folder that holds this folder gets a restore point first. */
  changedFolder?(asked: Asked): string | undefined;
  execute(allowed: Allowed): Promise<ActionResult>;
}

/** For actions that bring their own decision along: a control session is asked about once, for all its steps. */
export interface SelfDecidedRow {
  keys(action: OutboxAction): ResourceKey[];
  subject(action: OutboxAction): string;
  /** Its effect may begin at once, and a restart can't tell how far it came. */
  actsAtOnce?: true;
  /** Others write the activity log for it. */
  leavesNoRow?: true;
  handle(action: OutboxAction, signal: AbortSignal): Promise<Outcome>;
}

/** Stands for a row without keys whose code is read when its kind is first asked for. */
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
  /** What was judged and shown. An effect takes its path, address or command from here, not again from the payload. */
  request: PolicyRequest;
  /** Where the request's path, or a command's folder, really led when it was judged. An effect opens it through `placeToOpen`. */
  judgedPlace?: string;
  /** Its conversation has asked for something before that may still change the same file. */
  isBehind?: boolean;
}

export interface Allowed extends Asked {
  /** Aborted when the action service stops. */
  signal: AbortSignal;
  /** The owner chose on the card to run this one command normally. */
  unprotected: boolean;
}

/** What the agent reads, but for `_local`. */
export interface ActionResult extends Record<string, unknown> {
  _local?: LocalFacts & { video?: RenderedVideo };
  /** A stop cut the effect short. */
  cancelled?: boolean;
  cancel_reason?: string;
}

/** The most characters that an executor hands back in one field. */
export const MAX_TEXT_RESULT = 100_000;

/** A payload's path made absolute; undefined when the agent named none. "~" is the home folder, not a new one of that name. */
export function absolutePath(named: unknown): string | undefined {
  const path = textOrJson(named);
  return path ? resolve(usualPath(withHome(path))) : undefined;
}

/** The file or folder that a request is about, as it was named; empty when it names none. */
export const namedPlace = ({ path, cwd }: PolicyRequest) => path ?? cwd ?? '';

/** A place on another computer is looked at only now, and may be spelled in other letter case there. */
const isSamePlace = (place: string, judged: string) =>
  place === judged || (serverOf(place) !== '' && writtenForm(place) === writtenForm(judged));

/** Where a program changes files: its own folder, else the one that the asking conversation picked. */
export const programFolder = ({ request: { cwd, place } }: Asked) => cwd || place?.[0];

/** The real place that was judged. A link can be bent while a card waits, so ask just before the effect. */
export function placeToOpen({ request, judgedPlace }: Asked): string {
  const path = namedPlace(request);
  if (!path) throw new Error('path is required');
  const place = realPath(path);
  if (!isSamePlace(place, judgedPlace ?? ''))
    throw new Error(`${path} leads somewhere else now; nothing was done`);
  return place;
}
