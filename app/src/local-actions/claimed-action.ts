/**
 * One action's whole way: claim, verdict, the owner's answer, effect, report. Journal first, then the effect, then the report.
 *
 * A request comes by `outbox-loop.ts` and is judged by `permissions/decision.ts`. Its card shows at once; only the
 * effect waits for its turn (`resource-locks.ts`). A restore point comes before the effect, a row of the activity log
 * after the report. What ran or was answered while a card stood there has its request judged again: a new rule settles
 * all that waits, and a command asks again when a file that it names has changed since.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import { realPath } from '../foundation/real-path.ts';
import { decide } from '../permissions/decision.ts';
import { WRITE_KINDS } from '../permissions/kind-groups.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut, shortened } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { ActionOrigin, ActionRow, ActionTrail, LocalFacts } from '../shared/records/action.ts';
import type { ApprovalView, ChangedFile } from '../shared/records/approval.ts';
import type { PolicyRequest, PolicyVerdict } from '../shared/records/permission.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import type { RenderedVideo } from '../shared/records/video.ts';
import { raise } from './action-events.ts';
import { applyAnswer, askOwner, cardOf, ruleText, subjectOf } from './approval-card.ts';
import { tellLapsed, tellWaits } from './approval-sheet.ts';
import { earlyEnds } from './early-ends.ts';
import * as journal from './journal.ts';
import { namedPlace, type Allowed, type Asked, type KindRow, type SelfDecidedRow } from './kind-row.ts';
import { rowOf } from './kinds.ts';
import {
  actionRoute,
  CALL_LIMIT,
  expired,
  originOf,
  readAction,
  type Handling,
  type OutboxAction,
  type Outcome,
  type Reclaimed,
} from './outbox-action.ts';
import { oweRow, settleRow } from './owed-rows.ts';
import {
  joinEdits,
  joinLine,
  mustWaitFor,
  withResources,
  type PlaceAmongEdits,
  type PlaceInLine,
  type ResourceKey,
} from './resource-locks.ts';
import { effectEnded } from './running-children.ts';
import { changesSince, lookAt, type SeenFile } from './seen-files.ts';
import { countActionDone } from './service-state.ts';
import { stillWanted, wasStopped } from './still-wanted.ts';

/** A restore point that took longer counts as a wait. */
const MOMENT_MS = 1000;
/** An edit that takes longer, as one may before a folder's first restore point, holds no card up. */
const EDITED_WITHIN_MS = 10_000;

/** What guards and records the owner's files along the way; `main.ts` hands it over. */
export interface OwnerFiles {
  /** The paths that the asking conversation picked for its work. */
  pickedPaths?(origin: ActionOrigin): readonly string[];
  /** A sentence when that conversation may not go there, whatever the policy says. */
  refusal?(origin: ActionOrigin, request: PolicyRequest): string | undefined;
  /**
   * Saves the work folder that holds `folder`. The effect waits for it, and runs also when it fails. The answer is
   * called when the effect has ended.
   */
  restorePoint?(
    folder: string,
    origin: ActionOrigin,
    request: PolicyRequest,
  ): Promise<(() => unknown) | undefined | void>;
  /** What that restore point can't hold, for the card of a command: nobody knows beforehand which files it touches. */
  uncovered?(folder: string, origin: ActionOrigin, request: PolicyRequest): Promise<Uncovered | undefined>;
  /** The activity log's row, after the report. */
  record?(row: ActionRow): unknown;
}

/** An action that this computer won, and what has become known of it since. */
interface Claim {
  action: OutboxAction;
  token: string;
  /** Who this computer was when the action arrived. */
  identity: ReturnType<typeof currentIdentity>;
  signal: AbortSignal;
  ownerFiles: OwnerFiles;
  trail: ActionTrail;
  keys: ResourceKey[];
  place: PlaceInLine;
  amongEdits: PlaceAmongEdits;
  /** What became another file while the owner was asked. The next card says so. */
  changed?: ChangedFile[];
  hasStarted?: boolean;
  local?: LocalFacts;
  /** For the main window alone. */
  video?: RenderedVideo;
}

interface ClaimAnswer {
  /** Missing when the action isn't this computer's. */
  claim_token?: string;
  /** A fresher copy. */
  action?: object;
}

interface Permission extends Pick<Allowed, 'unprotected'> {
  /** What was judged and shown. */
  asked: Asked;
  /** Not by the policy alone. */
  isOwners: boolean;
  /** What the owner's answer rests on; nothing where the policy alone answered. */
  seen?: SeenFile[];
}

/** Nothing stands between these and their effect but each other. */
const allowedClaims = new Set<Claim>();

/** `signal` says that the service stops. */
export function handleAction(
  listed: OutboxAction | Reclaimed,
  signal: AbortSignal,
  ownerFiles: OwnerFiles,
): Handling {
  const amongEdits = joinEdits(conversationOf(listed), WRITE_KINDS.has(listed.kind));
  const claiming = claimAction(listed, signal, ownerFiles, amongEdits);
  const done = claiming.then((claim) => claim && carry(claim)).finally(amongEdits.leave);
  return { claimed: claiming.then(Boolean), done };
}

const conversationOf = ({ conversation_id, agent_id }: Partial<OutboxAction>) =>
  conversation_id || agent_id || '';

/**
 * A claim that is refused leaves no trace: the platform lists the action again if it still wants it. One without an
 * answer may have been won, so the journal keeps it, and the loop claims the action again.
 */
async function claimAction(
  listed: OutboxAction | Reclaimed,
  signal: AbortSignal,
  ownerFiles: OwnerFiles,
  amongEdits: PlaceAmongEdits,
): Promise<Claim | undefined> {
  const { id } = listed;
  const identity = currentIdentity();
  let mayBeOurs = false;
  await despiteFailure('journal', () => (mayBeOurs = journal.recordClaiming(listed, identity.owner_id)));
  const answer = await askForClaim(id, identity.device_id);
  if (!answer) return undefined;

  const { claim_token: token = '', action: sent } = answer;
  if (token && (sent || 'payload' in listed)) {
    const trail: ActionTrail = { subject: '', decision: '', decided_by: '', answer: '' };
    const action = readAction({ ...listed, ...sent, id });
    const place = joinLine('', []);
    return { action, token, identity, signal, ownerFiles, trail, keys: [], place, amongEdits };
  }
  const giveUp = mayBeOurs ? journal.reportNeverBegun : journal.markAcknowledged;
  await despiteFailure('journal', () => giveUp(id, token));
  return undefined;
}

/** Nothing when it stays unknown who has the action. A stop doesn't cut this off: the agent would wait for a report. */
async function askForClaim(id: string, device_id: string): Promise<ClaimAnswer | undefined> {
  try {
    return await api('POST', actionRoute(id, 'claim'), { device_id }, { timeoutMs: CALL_LIMIT });
  } catch (failure) {
    return journal.isFinal(failure as PlatformError) ? {} : undefined;
  }
}

/** Whatever fails, there is exactly one finish. */
async function carry(claim: Claim) {
  const { action, token, identity } = claim;
  try {
    journal.recordClaimed(action, token, identity.owner_id);
    const status = journal.finishedAs(action.id);
    if (status) return await tellPlatform(claim, earlyEnds.doneBefore(status));
    claim.keys = rowOf(action.kind)?.keys?.(action) ?? [];
  } catch (failure) {
    return finish(claim, failed(claim, failure));
  }
  claim.place = joinLine(conversationOf(action), claim.keys);
  try {
    await finish(claim, await judgeAndRun(claim).catch((failure: unknown) => failed(claim, failure)));
  } finally {
    claim.place.leave();
  }
}

async function judgeAndRun(claim: Claim): Promise<Outcome> {
  const { action, signal } = claim;
  if (signal.aborted) return earlyEnds.stoppedBeforeStart;
  if (expired(action)) return earlyEnds.expiredBeforeStart;
  const row = rowOf(action.kind);
  if (!row) return earlyEnds.unsupported(action.kind);
  if ('handle' in row) return inTurn(claim, () => handToItsOwn(claim, row));

  for (;;) {
    await earlierEdits(claim, row);
    const asked = await shapeRequest(claim, row);
    if (await isWithdrawn(claim)) return earlyEnds.runStoppedBeforeStart;
    const permission = await getPermission(claim, row, asked);
    if (permission && 'status' in permission) return permission;
    const outcome =
      permission &&
      (await inTurn(claim, async (hasWaited) => {
        if (await isWithdrawn(claim, hasWaited)) return earlyEnds.runStoppedBeforeStart;
        if (hasWaited && !(await stillHolds(claim, row, permission))) return undefined;
        if (await hasChanged(claim, row, permission)) return undefined;
        return runAllowed(claim, row, permission);
      }));
    if (outcome) return outcome;
    journal.recordClaimed(action, claim.token, claim.identity.owner_id); // its effect hasn't begun after all
  }
}

/** A card that showed files before such an edit would have to be shown again. */
async function earlierEdits({ amongEdits }: Claim, { restsOn }: KindRow) {
  if (restsOn) await inTime(EDITED_WITHIN_MS, Promise.all(amongEdits.earlierRest()));
}

/**
 * After what its conversation asked of the same things before, and while nobody else uses them. Only the effect holds
 * them: nobody waits for an answer to somebody else's card.
 */
async function inTurn<Result>(claim: Claim, work: (hasWaited: boolean) => Promise<Result>) {
  const { action, signal, keys, place, trail } = claim;
  allowedClaims.add(claim);
  tellWaits();
  try {
    const stoodBehind = !place.isFirst;
    await place.first;
    const hasWaited = mustWaitFor(keys) || stoodBehind;
    return await withResources(keys, async () => {
      if (signal.aborted) return earlyEnds.stoppedBeforeEffect;
      if (!hasWaited || !expired(action)) return work(hasWaited);
      trail.answer += `${trail.answer && ', then '}expired`;
      tellLapsed({ ...action, subject: trail.subject });
      return earlyEnds.expiredBeforeStart;
    });
  } finally {
    allowedClaims.delete(claim);
    tellWaits();
  }
}

/** What an allowed request with these keys would wait for, in the owner's terms. */
function aheadOf({ keys }: Claim): string[] {
  const ahead = [...allowedClaims].filter((other) => other.keys.some((key) => keys.includes(key)));
  return ahead.map(({ trail }) => trail.subject).filter(Boolean);
}

/** What ran meanwhile may have changed what the request is about, and the owner what may be done here. */
async function stillHolds(claim: Claim, row: KindRow, { asked, isOwners }: Permission) {
  const now = await shapeRequest(claim, row);
  const factsOf = ({ request, judgedPlace }: Asked) => JSON.stringify([request, judgedPlace]);
  return factsOf(now) === factsOf(asked) && mayRun(claim, { asked: now, isOwners });
}

/** By the owner's rules as they are now. */
function mayRun(claim: Claim, { asked, isOwners }: Pick<Permission, 'asked' | 'isOwners'>) {
  const { decision } = verdictOn(claim, asked);
  return decision === 'allow' || (isOwners && decision === 'ask');
}

/**
 * An agent's other actions can rewrite a file that this one names, also in the moment between two looks at it. Of one that
 * can't be shown the owner hears once: a database in use changes all the time, and would be asked about for ever.
 */
async function hasChanged(claim: Claim, row: KindRow, { asked, seen }: Pick<Permission, 'asked' | 'seen'>) {
  if (!seen) return false;
  const told = (claim.changed ?? []).filter(({ change }) => !change).map(({ path }) => path);
  const changed = await changesSince(seen, row.restsOn?.(asked));
  const isNews = changed.some(({ path, change }) => change || !told.includes(path));
  if (isNews) claim.changed = changed;
  return isNews;
}

/** Nothing when its restore point took so long that the owner's rules or a file have changed meanwhile. */
async function runAllowed(claim: Claim, row: KindRow, permission: Permission): Promise<Outcome | undefined> {
  const { action, signal } = claim;
  const { asked, unprotected } = permission;
  journal.markExecuting(action.id);
  const since = performance.now();
  const tellEnd = await takeRestorePoint(claim, row, asked);
  try {
    if (await isWithdrawn(claim, performance.now() - since > MOMENT_MS)) {
      return earlyEnds.runStoppedBeforeStart;
    }
    if (signal.aborted) return earlyEnds.stoppedBeforeEffect;
    if (!mayRun(claim, permission) || (await hasChanged(claim, row, permission))) return undefined;
    return await execute(claim, row, { ...asked, unprotected, signal });
  } finally {
    // the report needn't wait for what is looked at then
    if (tellEnd) void effectEnded(action).then(() => despiteFailure('changes of a step', tellEnd));
  }
}

async function handToItsOwn({ action, signal, trail }: Claim, row: SelfDecidedRow): Promise<Outcome> {
  trail.subject = cut(row.subject(action), 200);
  if (row.actsAtOnce) journal.markExecuting(action.id);
  return row.handle(action, signal);
}

/** Only a wait is worth a question to the platform. */
async function isWithdrawn({ action, signal, trail }: Claim, hasWaited = false): Promise<boolean> {
  if (hasWaited ? await stillWanted(action, signal) : !wasStopped(action)) return false;
  trail.answer += `${trail.answer && ', then '}withdrawn (run stopped)`;
  return true;
}

async function shapeRequest(claim: Claim, row: KindRow): Promise<Asked> {
  const { action, ownerFiles, trail } = claim;
  const { kind, agent_id, agent_name } = action;
  const place = ownerFiles.pickedPaths?.(originOf(action)) ?? [];
  const fields = await row.request?.(action, place);
  const request = { ...fields, kind, agent_id, agent_name, place };
  const named = namedPlace(request);
  const asked = { action, request, judgedPlace: named && realPath(named), isBehind: !claim.place.isFirst };
  trail.subject = shortened(subjectOf(row, asked), 299); // at most 300, and a cut is seen
  return asked;
}

function verdictOn({ action, ownerFiles }: Claim, { request }: Asked): PolicyVerdict {
  const refusal = ownerFiles.refusal?.(originOf(action), request);
  const judged = decide(request);
  return refusal ? { decision: 'deny', reason: refusal, mode: judged.mode } : judged;
}

function judge(claim: Claim, asked: Asked): PolicyVerdict {
  const { trail } = claim;
  const verdict = verdictOn(claim, asked);
  const { decision, reason, rule } = verdict;
  trail.decision = decision;
  trail.decided_by = rule ? `${reason} (${ruleText(rule)})` : reason;
  return verdict;
}

/** This, the action's end, or nothing when it has to be judged anew. */
async function getPermission(
  claim: Claim,
  row: KindRow,
  asked: Asked,
): Promise<Permission | Outcome | undefined> {
  const verdict = judge(claim, asked);
  const { decision, reason } = verdict;
  if (decision === 'ask') {
    const before = claim.amongEdits.earlierRest();
    const card = await shapeCard(claim, row, asked, verdict);
    const isOutdated = claim.amongEdits.earlierRest().some((edit, index) => edit !== before[index]);
    return row.restsOn && isOutdated ? undefined : getOwnersPermission(claim, row, card);
  }
  claim.trail.answer = decision === 'deny' ? 'policy' : 'automatic';
  return decision === 'deny'
    ? earlyEnds.refusedByPolicy(reason)
    : { asked, unprotected: false, isOwners: false };
}

interface ShapedCard extends Pick<Permission, 'asked' | 'seen'> {
  card: ApprovalView;
}

async function shapeCard(
  claim: Claim,
  row: KindRow,
  asked: Asked,
  verdict: PolicyVerdict,
): Promise<ShapedCard> {
  const [seen, card, uncovered] = await Promise.all([
    lookAt(row.restsOn?.(asked) ?? []),
    cardOf(row, asked, verdict),
    uncoveredBy(claim, row, asked),
  ]);
  const { changed } = claim;
  return { asked, seen, card: { ...card, ...(uncovered && { uncovered }), ...(changed && { changed }) } };
}

async function getOwnersPermission(
  claim: Claim,
  row: KindRow,
  first: ShapedCard,
): Promise<Permission | Outcome | undefined> {
  const { action, signal, trail } = claim;
  // a stop drops only the cards that are there; one queued after it would hold the sign-out up
  if (signal.aborted) return earlyEnds.stoppedBeforeStart;
  let shown = first;
  claim.amongEdits.rest();
  const answer = await askOwner(first.card, action, first.asked.request, {
    waitsFor: () => aheadOf(claim),
    async renew() {
      await nextTurn(); // what was just allowed goes on first
      await earlierEdits(claim, row);
      await inTime(MOMENT_MS, claim.place.first); // mostly it is done by then
      const asked = await shapeRequest(claim, row);
      const verdict = judge(claim, asked);
      if (verdict.decision !== 'ask') throw new Error('the owner need not be asked any more');
      shown = await shapeCard(claim, row, asked, verdict);
      return shown.card;
    },
  });
  claim.amongEdits.goOn();
  const { card, asked, seen } = shown;
  if (signal.aborted) return earlyEnds.stoppedUnderCard;
  if (answer.choice === 'expired' || expired(action)) {
    trail.answer = 'expired';
    return earlyEnds.expiredUnderCard;
  }
  if (answer.choice === 'outdated') return undefined;
  if (answer.choice === 'withdrawn') {
    trail.answer = 'withdrawn (run stopped)';
    return earlyEnds.runStoppedUnderCard;
  }
  if (answer.choice === 'cancelled') {
    trail.answer = answer.reason === 'signed_out' ? 'signed out' : 'app stopped';
    return earlyEnds.cardDropped(answer.reason);
  }

  const isForGood = answer.choice === 'allow' && Boolean(answer.remember ?? answer.bypass_hours);
  // who was told that these files change, and wants no more questions, has allowed whatever they say
  const restsOn = isForGood && claim.changed ? undefined : seen;
  if (answer.choice === 'allow' && (await hasChanged(claim, row, { asked, seen: restsOn }))) return undefined;
  const label = applyAnswer(answer, card, asked.request);
  if (answer.choice === 'deny') {
    trail.answer = label ? `denied (${label})` : 'denied';
    return earlyEnds.declined;
  }
  trail.answer = label ? `allowed (${label})` : 'allowed once';
  if (await isWithdrawn(claim, true)) return earlyEnds.runStoppedBeforeStart;
  // that answer has told the time too, and the computer may have slept under the card
  if (expired(action)) {
    trail.answer += ', then expired';
    return earlyEnds.expiredUnderCard;
  }
  return { asked, unprotected: answer.unprotected === true, isOwners: true, seen: restsOn };
}

function uncoveredBy({ action, ownerFiles }: Claim, row: KindRow, asked: Asked) {
  return despiteFailure('look at what a restore point can hold', () => {
    const folder = asked.request.command && row.changedFolder?.(asked);
    return folder ? ownerFiles.uncovered?.(folder, originOf(action), asked.request) : undefined;
  });
}

function takeRestorePoint({ action, ownerFiles }: Claim, row: KindRow, asked: Asked) {
  return despiteFailure('restore point', () => {
    const folder = row.changedFolder?.(asked);
    return folder ? ownerFiles.restorePoint?.(folder, originOf(action), asked.request) : undefined;
  });
}

async function execute(claim: Claim, row: KindRow, allowed: Allowed): Promise<Outcome> {
  claim.hasStarted = true;
  oweRow(claim.action, activityRow(claim, journal.outcomeUnknown));
  const { _local, ...result } = await row.execute(allowed);
  const { video, ...facts } = _local ?? {};
  Object.assign(claim, { local: facts, video });
  if (!result.cancelled) return { status: 'completed', result, error: '' };
  return { status: 'cancelled', result, error: result.cancel_reason || 'stopped before it finished' };
}

/** An effect that fails while the service stops may have done a part of its work. */
function failed({ signal, hasStarted = false }: Claim, failure: unknown): Outcome {
  const error = cut(messageOf(failure), 500);
  if (!signal.aborted) return { status: 'failed', result: null, error };
  const code = hasStarted ? 'outcome_unknown' : 'not_started';
  return { status: 'cancelled', result: { code, may_have_partial_effects: hasStarted }, error };
}

/** No step here keeps the next from running: a full disk must not hide what really happened. */
async function finish(claim: Claim, outcome: Outcome) {
  const { action, ownerFiles, video } = claim;
  const { id, kind, agent_name, run_id, conversation_id } = action;
  const row = rowOf(kind);
  const isLogged = !(row && 'leavesNoRow' in row);
  const writeRow = isLogged && settleRow(action, activityRow(claim, outcome));
  await tellPlatform(claim, outcome);
  countActionDone();
  await despiteFailure('activity log', () => writeRow && writeRow(ownerFiles.record));
  const { status } = outcome;
  raise('action:done', { id, kind, status, agent_name, run_id, conversation_id, ...(video && { video }) });
}

async function tellPlatform(claim: Claim, outcome: Outcome) {
  const { id } = claim.action;
  await despiteFailure('journal', () => journal.markResultPending(id, outcome));
  const arrived = await report(claim, outcome);
  await despiteFailure('journal', () => (arrived ? journal.markAcknowledged(id) : journal.bumpAttempt(id)));
}

/** Without the action's signal: a stop never cuts a report off. One that doesn't arrive waits in the journal. */
async function report({ action: { id }, token, identity }: Claim, outcome: Outcome): Promise<boolean> {
  try {
    const { owner_id, device_id } = currentIdentity();
    if (owner_id !== identity.owner_id || device_id !== identity.device_id) {
      throw new Error('action owner changed; result not sent under another identity');
    }
    await journal.sendReport({ id, claim_token: token, ...outcome });
    return true;
  } catch (failure) {
    console.error(`the report of action ${id} waits: ${(failure as Error).message}`);
    return false;
  }
}

function activityRow({ action, identity, trail, local }: Claim, { status, error }: Outcome): ActionRow {
  const who = { owner_id: identity.owner_id, ...originOf(action) };
  return { type: 'action', ...who, kind: action.kind, ...trail, status, error: cut(error, 300), ...local };
}

function currentIdentity() {
  const { owner_id = '', device_id = '' } = loadConfig();
  return { owner_id, device_id };
}

async function despiteFailure<Answer>(name: string, step: () => Answer) {
  try {
    return await step();
  } catch (failure) {
    console.error(`${name} failed for an action: ${(failure as Error).message}`);
    return undefined;
  }
}
