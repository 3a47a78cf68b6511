/**
 * Handles one action from its claim to its report. `outbox-loop.ts` delivers the actions, and `permissions/decision.ts`
 * judges them. The card shows at once; only the effect waits for its turn (`resource-locks.ts`). The order is: entry in
 * the journal of unfinished actions (`journal.ts`), restore point, effect, activity log, report. After each wait the
 * request is judged again: a new rule settles all waiting actions, and the owner is asked again about a command if a
 * file that it names has changed.
 */
import { basename } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inTime } from '../foundation/in-time.ts';
import { keepingDisks } from '../foundation/kept-disks.ts';
import { ownersWriters } from '../foundation/programs-using-files.ts';
import { realPath } from '../foundation/real-path.ts';
import { decide } from '../permissions/decision.ts';
import { PROGRAM_KINDS, WRITE_KINDS } from '../permissions/kind-groups.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut, shortened } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { ActionOrigin, ActionRow, ActionTrail, LocalFacts } from '../shared/records/action.ts';
import type { ApprovalView, ChangedFile } from '../shared/records/approval.ts';
import type { PolicyRequest, PolicyVerdict } from '../shared/records/permission.ts';
import { MOST_NAMED, type InUse, type Uncovered } from '../shared/records/restore.ts';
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
import { noteBegin, noteOutcome } from './unwritten-rows.ts';
import {
  trackEdits,
  joinLine,
  mustWaitFor,
  withResources,
  type EditOrder,
  type PlaceInLine,
  type ResourceKey,
} from './resource-locks.ts';
import { continues, effectEnded } from './running-children.ts';
import { changesSince, seenFilesAt, type SeenFile } from './seen-files.ts';
import { countActionDone } from './service-state.ts';
import { stillWanted, wasStopped } from './still-wanted.ts';

/** After a longer wait, the platform is asked again whether the action is still wanted. */
const MOMENT_MS = 1000;
/** The agent is told the names of at most this many files that a command has changed and that can't be restored. */
const MOST_UNSAVED = 20;
/** An approval card waits at most this long for the conversation's earlier actions to write their files. */
const EDITED_WITHIN_MS = 10_000;

/** Functions of `owner-files/` that an action needs; `main.ts` provides them. */
export interface OwnerFiles {
  /** The paths that the owner picked for the conversation's work. */
  pickedPaths?(origin: ActionOrigin): readonly string[];
  /** Why the conversation may not do what it asks for, whatever the policy says; undefined if it may. */
  refusal?(origin: ActionOrigin, request: PolicyRequest): Promise<string> | string | undefined;
  /** What the private copy in which the conversation works lacks of the owner's `folder`. */
  missingInCopy?(origin: ActionOrigin): (Uncovered & { folder: string }) | undefined;
  /**
   * Takes restore points of the work folder that holds `folder`, and of other folders that the request names, before
   * the action takes effect. The action goes on even if none could be taken. The returned function is called after the
   * effect.
   */
  restorePoint?(
    folder: string,
    origin: ActionOrigin,
    request: PolicyRequest,
  ): Promise<(() => unknown) | undefined | void>;
  /** Files that the restore point can't hold. A command's approval card lists them, since any of them may change. */
  uncovered?(folder: string, origin: ActionOrigin, request: PolicyRequest): Promise<Uncovered | undefined>;
  /**
   * Watches for files that a command changes although no restore point has them. The returned function is called after
   * the command, and gives their paths.
   */
  unsaved?(
    folder: string,
    origin: ActionOrigin,
    request: PolicyRequest,
  ): Promise<(() => Promise<string[]>) | undefined>;
  /**
   * Watches for places that scheduled commands, links and the like name, and that a command moves or deletes. The returned
   * function is called after the command, and tells what still names them.
   */
  stillNamed?(
    folder: string,
    origin: ActionOrigin,
    request: PolicyRequest,
  ): Promise<(() => Promise<string[]>) | undefined>;
  /**
   * Watches for branches, tags and stashes that a program deletes from the repositories in which it works. Called after
   * `restorePoint`. The returned function tells what disappeared since its last call.
   */
  lostRefs?(
    folder: string,
    origin: ActionOrigin,
    request: PolicyRequest,
  ): Promise<(() => Promise<{ repository: string; point: string; lines: string[] }[]>) | undefined>;
  /**
   * Finds the files that programs have open although the action has deleted or replaced them, or moved a database, with
   * the programs' names.
   * Called after the effect and before the function that `restorePoint` returns.
   */
  cutOffPrograms?(origin: ActionOrigin): Promise<Map<string, string[]>>;
  /**
   * Finds the files that somebody has saved while the action's program ran, and that it has overwritten or deleted.
   * Called like `cutOffPrograms`.
   */
  overwrittenSaves?(origin: ActionOrigin): Promise<string[]>;
  /** Writes the activity log's row. */
  record?(row: ActionRow): unknown;
}

/** An action that the platform gave to this computer, with everything known about it. */
interface Claim {
  action: OutboxAction;
  token: string;
  /** The signed-in owner and this computer's device id when the action arrived. */
  identity: ReturnType<typeof currentIdentity>;
  signal: AbortSignal;
  ownerFiles: OwnerFiles;
  trail: ActionTrail;
  keys: ResourceKey[];
  place: PlaceInLine;
  editOrder: EditOrder;
  /** Files that changed while the owner was asked. The next card lists them. */
  changed?: ChangedFile[];
  hasStarted?: boolean;
  local?: LocalFacts;
  /** See `ActivityEntry`. */
  still_open?: InUse;
  /** See `ActivityEntry`. */
  not_undoable?: Uncovered;
  /** The video that the action made. The main window shows it; the platform doesn't get it. */
  video?: RenderedVideo;
}

interface ClaimAnswer {
  /** Missing if the platform gave the action to another computer. */
  claim_token?: string;
  /** The action as it is now; it may have changed since it was listed. */
  action?: object;
}

interface Permission extends Pick<Allowed, 'unprotected'> {
  /** The request as it was judged and shown. */
  asked: Asked;
  /** True if the owner allowed the request on an approval card, false if the policy allowed it. */
  isOwners: boolean;
  /** The files that the owner's answer depends on; missing if the policy allowed the action. */
  seen?: SeenFile[];
}

/** Allowed actions that run, or that wait for other actions to end. */
const allowedClaims = new Set<Claim>();

/** `signal` is aborted when the action service stops. */
export function handleAction(
  listed: OutboxAction | Reclaimed,
  signal: AbortSignal,
  ownerFiles: OwnerFiles,
): Handling {
  const editOrder = trackEdits(conversationOf(listed), WRITE_KINDS.has(listed.kind));
  const claiming = claimAction(listed, signal, ownerFiles, editOrder);
  const done = claiming.then((claim) => claim && carryOut(claim)).finally(editOrder.leave);
  return { claimed: claiming.then(Boolean), done };
}

const conversationOf = ({ conversation_id, agent_id }: Partial<OutboxAction>) =>
  conversation_id || agent_id || '';

/**
 * Claims an action. A refused claim leaves no trace, since the platform lists the action again. If the platform doesn't
 * answer, the claim may have succeeded: the journal of unfinished actions keeps it, and `outbox-loop.ts` claims it
 * again.
 */
async function claimAction(
  listed: OutboxAction | Reclaimed,
  signal: AbortSignal,
  ownerFiles: OwnerFiles,
  editOrder: EditOrder,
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
    return { action, token, identity, signal, ownerFiles, trail, keys: [], place, editOrder };
  }
  const giveUp = mayBeOurs ? journal.reportNeverBegun : journal.markAcknowledged;
  await despiteFailure('journal', () => giveUp(id, token));
  return undefined;
}

/**
 * Sends the claim. Returns {} if the platform refuses for good, and undefined if it isn't known whether the claim has
 * succeeded. Goes on when the action service stops: an aborted claim might still succeed, and the agent would wait for
 * a report that never comes.
 */
async function askForClaim(id: string, device_id: string): Promise<ClaimAnswer | undefined> {
  try {
    return await api('POST', actionRoute(id, 'claim'), { device_id }, { timeoutMs: CALL_LIMIT });
  } catch (failure) {
    return journal.isFinal(failure as PlatformError) ? {} : undefined;
  }
}

/** Carries out a claimed action and reports its end exactly once, whatever fails. */
async function carryOut(claim: Claim) {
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
  if ('handle' in row) return inTurn(claim, () => runSelfDecided(claim, row));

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
    // takes back `markExecuting`, because the effect hasn't begun
    journal.recordClaimed(action, claim.token, claim.identity.owner_id);
  }
}

/**
 * Waits until the same conversation's earlier actions have written their files. If they changed a file that the
 * approval card names, the owner would have to be asked again.
 */
async function earlierEdits({ editOrder }: Claim, { dependsOn }: KindRow) {
  if (dependsOn) await inTime(EDITED_WITHIN_MS, Promise.all(editOrder.earlierIdle()));
}

/**
 * Runs the work when earlier actions of the conversation have released the files and other resources in `keys`, and no
 * other action uses them. They are locked after the owner's answer, so that no action waits for an answer about
 * another.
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

/** The subjects of allowed actions that the claimed action would have to wait for. */
function aheadOf({ keys }: Claim): string[] {
  const ahead = [...allowedClaims].filter((other) => other.keys.some((key) => keys.includes(key)));
  return ahead.map(({ trail }) => trail.subject).filter(Boolean);
}

/** Whether the request, after a wait, is still the same and still allowed. */
async function stillHolds(claim: Claim, row: KindRow, { asked, isOwners }: Permission) {
  const now = await shapeRequest(claim, row);
  const factsOf = ({ request, judgedPlace }: Asked) => JSON.stringify([request, judgedPlace]);
  return factsOf(now) === factsOf(asked) && mayRun(claim, { asked: now, isOwners });
}

/** Whether the owner's present rules allow the request, or ask about it and the owner has agreed to it already. */
async function mayRun(claim: Claim, { asked, isOwners }: Pick<Permission, 'asked' | 'isOwners'>) {
  const { decision } = await verdictOn(claim, asked);
  return decision === 'allow' || (isOwners && decision === 'ask');
}

/**
 * Whether a file that the request names has changed since the owner was asked, so that they must be asked again. Once
 * the owner was told that a file has changed, its further changes count only if the card can show them and none of the
 * owner's programs has the file open. Otherwise the owner would be asked for ever about a database in use.
 */
async function hasChanged(claim: Claim, row: KindRow, { asked, seen }: Pick<Permission, 'asked' | 'seen'>) {
  if (!seen) return false;
  const told = new Set(claim.changed?.map(({ path }) => path));
  const changed = await changesSince(seen, row.dependsOn?.(asked));
  const again = changed.flatMap(({ path, change }) => (change && told.has(path) ? path : []));
  const ofOwner = await ownersWriters(again);
  const isNews = changed.some(({ path, change }) => !told.has(path) || (change && !ofOwner.has(path)));
  if (isNews) claim.changed = changed;
  return isNews;
}

/**
 * Takes a restore point and runs the effect. If the rules or a file change before the effect begins, it isn't run, and
 * this returns undefined.
 */
async function runAllowed(claim: Claim, row: KindRow, permission: Permission): Promise<Outcome | undefined> {
  const { action, ownerFiles } = claim;
  const { asked } = permission;
  journal.markExecuting(action.id);
  const since = performance.now();
  const saving = lookBefore('restore point', claim, row, asked, ownerFiles.restorePoint);
  const [tellEnd, findUnsaved, findNaming, findLostRefs] = await Promise.all([
    saving,
    lookBefore('look for unsaved changes', claim, row, asked, ownerFiles.unsaved),
    lookBefore('look for what names files', claim, row, asked, ownerFiles.stillNamed),
    saving.then(() => lookBefore('look at branches', claim, row, asked, ownerFiles.lostRefs)),
  ]);
  const lookForLostRefs = () => findLostRefs && despiteFailure('look for lost branches', findLostRefs);
  let unsaved: string[] | undefined;
  let naming: string[] | undefined;
  let lost: Awaited<ReturnType<typeof lookForLostRefs>>;
  let cutOff: Map<string, string[]> | undefined;
  let overwritten: string[] | undefined;
  try {
    const outcome = await runIfWanted(claim, row, permission, performance.now() - since).finally(async () => {
      // asked first: `findCutOff` compares the folders, and then these files are recorded and no longer found
      if (tellEnd && !continues(action)) overwritten = await findOverwritten(claim);
      [unsaved, naming, lost, cutOff] = await Promise.all([
        findUnsaved && despiteFailure('unsaved changes', findUnsaved),
        findNaming && despiteFailure('look for what names files', findNaming),
        lookForLostRefs(),
        tellEnd && !continues(action) ? findCutOff(claim) : undefined,
      ]);
    });
    if (cutOff?.size) claim.still_open = stillOpen(cutOff);
    if (unsaved?.length) claim.not_undoable = { names: unsaved.slice(0, MOST_NAMED), count: unsaved.length };
    const missing = PROGRAM_KINDS.has(action.kind) && ownerFiles.missingInCopy?.(originOf(action));
    const told = {
      ...(missing && { not_in_copy: notInCopy(missing) }),
      ...(unsaved?.length && { not_undoable: notUndoable(unsaved) }),
      ...(naming?.length && { old_names: namingOld(naming) }),
      ...(lost?.length && { lost_refs: lostRefs(lost) }),
      ...(cutOff?.size && { cut_off: cutOffFrom(cutOff) }),
      ...(overwritten?.length && { overwritten: overwrittenMeanwhile(overwritten) }),
    };
    const isMore = Object.keys(told).length > 0;
    return outcome && isMore ? { ...outcome, result: { ...outcome.result, ...told } } : outcome;
  } finally {
    // not awaited: the report needn't wait until the changed files are listed
    if (tellEnd) void effectEnded(action).then(() => despiteFailure('changes of a step', tellEnd));
    if (continues(action)) void effectEnded(action).then(lookForLostRefs);
  }
}

async function runIfWanted(claim: Claim, row: KindRow, permission: Permission, waitedMs: number) {
  const { signal } = claim;
  const { asked, unprotected } = permission;
  if (await isWithdrawn(claim, waitedMs > MOMENT_MS)) return earlyEnds.runStoppedBeforeStart;
  if (signal.aborted) return earlyEnds.stoppedBeforeEffect;
  const run = async () => {
    if (!(await mayRun(claim, permission)) || (await hasChanged(claim, row, permission))) return undefined;
    return execute(claim, row, { ...asked, unprotected, signal });
  };
  const { judgedPlace } = asked;
  return judgedPlace && WRITE_KINDS.has(asked.request.kind) ? keepingDisks(judgedPlace, run) : run();
}

/** Tells the agent which files changed that the owner can't restore. */
const notUndoable = (paths: string[]) => ({
  files: paths.slice(0, MOST_UNSAVED),
  count: paths.length,
  note: 'These files were changed or deleted while the command ran, and the app has no earlier version of them, so the owner cannot undo this. If the command did it, tell the owner. What begins with "pip:" or "npm:" is a package that other programs of the owner may need in just this version: install it again, and use an environment of your own for others.',
});

/** Tells the agent what no longer works, such as a nightly backup, since it has moved or deleted something. */
const namingOld = (places: string[]) => ({
  by: places.slice(0, MOST_UNSAVED),
  count: places.length,
  note: 'These still name files or folders that are gone since the command ran, so they may fail from now on. If the command has moved or renamed something, enter the new place or ask the owner. In any case tell the owner.',
});

/** Tells the agent which files it has to look at again, since the command has written over what was saved meanwhile. */
const overwrittenMeanwhile = (paths: string[]) => ({
  files: paths.slice(0, MOST_UNSAVED),
  count: paths.length,
  note: 'The owner or another program saved these files while the command ran, and the command then overwrote or deleted that. The owner can bring it back under "Changes", except what was saved in a database. Tell the owner what may be missing.',
});

/** Tells the agent that a program may have taken files for deleted that the private copy only lacks. */
const notInCopy = ({ names, count, folder }: Uncovered & { folder: string }) => ({
  files: names,
  count,
  note: `This separate copy lacks these files and linked folders, but ${folder} has them. A program that looks for them here, such as one that tidies a list of photos, takes them for deleted. If the command has changed anything for that reason, undo it and tell the owner.`,
});

/** Tells the agent which branches, tags and stashes are gone, each with the commit from which it can be made again. */
const lostRefs = (lost: { repository: string; point: string; lines: string[] }[]) =>
  lost.map(({ repository, point, lines }) => ({
    repository,
    refs: lines.slice(0, MOST_UNSAVED),
    count: lines.length,
    note: `These branches, tags or stashes disappeared while the command ran. ${
      point
        ? 'The owner can bring them back under "Changes" or with a restore point.'
        : 'No restore point has them; git keeps the commits only for a while.'
    } Unless the owner wanted them deleted, tell the owner.`,
  }));

const stillOpen = (programs: Map<string, string[]>): InUse => ({
  programs: [...new Set([...programs.values()].flat())],
  names: [...programs.keys()].slice(0, MOST_NAMED).map((path) => basename(path)),
  count: programs.size,
});

/** Tells the agent which programs need a restart, since only then do they know the new files. */
const cutOffFrom = (programs: Map<string, string[]>) => ({
  files: [...programs.keys()].slice(0, MOST_UNSAVED),
  programs: [...new Set([...programs.values()].flat())],
  note: 'These programs still have the earlier versions of these files open, which the command has changed, deleted, replaced or moved. What they write will be missing, or replaces what the command has written. Restart those that you have started yourself. Ask the owner to open the files anew in the others, and to carry over what they have not saved yet. If a folder is named, it is gone, and a server that was started there has to be started anew at the new place.',
});

async function runSelfDecided({ action, signal, trail }: Claim, row: SelfDecidedRow): Promise<Outcome> {
  trail.subject = cut(row.subject(action), 200);
  if (row.actsAtOnce) journal.markExecuting(action.id);
  return row.handle(action, signal);
}

/** Whether the run that asked for the action was stopped. The platform is asked only after a wait. */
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
  trail.subject = shortened(subjectOf(row, asked), 299); // at most 300 characters, with the "…" of a shortened text
  return asked;
}

async function verdictOn({ action, ownerFiles }: Claim, { request }: Asked): Promise<PolicyVerdict> {
  const refusal = await ownerFiles.refusal?.(originOf(action), request);
  const judged = decide(request);
  return refusal ? { decision: 'deny', reason: refusal, mode: judged.mode } : judged;
}

async function judge(claim: Claim, asked: Asked): Promise<PolicyVerdict> {
  const { trail } = claim;
  const verdict = await verdictOn(claim, asked);
  const { decision, reason, rule } = verdict;
  trail.decision = decision;
  trail.decided_by = rule ? `${reason} (${ruleText(rule)})` : reason;
  return verdict;
}

/** Returns a permission, or the outcome of an action that gets none. Undefined if the request must be judged again. */
async function getPermission(
  claim: Claim,
  row: KindRow,
  asked: Asked,
): Promise<Permission | Outcome | undefined> {
  const verdict = await judge(claim, asked);
  const { decision, reason } = verdict;
  if (decision === 'ask') {
    const before = claim.editOrder.earlierIdle();
    const card = await shapeCard(claim, row, asked, verdict);
    const isOutdated = claim.editOrder.earlierIdle().some((edit, index) => edit !== before[index]);
    return row.dependsOn && isOutdated ? undefined : getOwnersPermission(claim, row, card);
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
    seenFilesAt(row.dependsOn?.(asked) ?? []),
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
  // the service's stop has already cancelled all cards; a new card would delay the sign-out
  if (signal.aborted) return earlyEnds.stoppedBeforeStart;
  let shown = first;
  claim.editOrder.pause();
  const answer = await askOwner(first.card, action, first.asked.request, {
    waitsFor: () => aheadOf(claim),
    async renew() {
      await nextTurn(); // lets the action that the owner has just allowed start first
      await earlierEdits(claim, row);
      // earlier actions usually end within this moment, and the card can then show the files that they leave
      await inTime(MOMENT_MS, claim.place.first);
      const asked = await shapeRequest(claim, row);
      const verdict = await judge(claim, asked);
      if (verdict.decision !== 'ask') throw new Error('the owner need not be asked any more');
      shown = await shapeCard(claim, row, asked, verdict);
      return shown.card;
    },
  });
  claim.editOrder.resume();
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
  // the owner has seen the changed files, and allowed this for good: their content no longer matters
  const dependsOn = isForGood && claim.changed ? undefined : seen;
  if (answer.choice === 'allow' && (await hasChanged(claim, row, { asked, seen: dependsOn })))
    return undefined;
  const label = applyAnswer(answer, card, asked.request);
  if (answer.choice === 'deny') {
    trail.answer = label ? `denied (${label})` : 'denied';
    return earlyEnds.declined;
  }
  trail.answer = label ? `allowed (${label})` : 'allowed once';
  if (await isWithdrawn(claim, true)) return earlyEnds.runStoppedBeforeStart;
  // checked again: the platform's answer may just have corrected the clock, and the computer may have slept
  if (expired(action)) {
    trail.answer += ', then expired';
    return earlyEnds.expiredUnderCard;
  }
  return { asked, unprotected: answer.unprotected === true, isOwners: true, seen: dependsOn };
}

function uncoveredBy({ action, ownerFiles }: Claim, row: KindRow, asked: Asked) {
  return despiteFailure('look at what a restore point can hold', () => {
    const folder = asked.request.command ? row.changedFolder?.(asked) : undefined;
    if (folder !== undefined) return ownerFiles.uncovered?.(folder, originOf(action), asked.request);
  });
}

/** Lets a function of `owner-files/` look at the folder in which the action changes files, if it changes any. */
function lookBefore<T>(
  what: string,
  { action }: Claim,
  row: KindRow,
  asked: Asked,
  look: ((folder: string, origin: ActionOrigin, request: PolicyRequest) => Promise<T>) | undefined,
) {
  return despiteFailure(what, () => {
    const folder = row.changedFolder?.(asked);
    if (folder !== undefined) return look?.(folder, originOf(action), asked.request);
  });
}

const findCutOff = ({ action, ownerFiles }: Claim) =>
  despiteFailure('look for programs', () => ownerFiles.cutOffPrograms?.(originOf(action)));

const findOverwritten = ({ action, ownerFiles }: Claim) =>
  despiteFailure('look for overwritten files', () => ownerFiles.overwrittenSaves?.(originOf(action)));

async function execute(claim: Claim, row: KindRow, allowed: Allowed): Promise<Outcome> {
  claim.hasStarted = true;
  noteBegin(claim.action, activityRow(claim, journal.outcomeUnknown));
  const { _local, ...result } = await row.execute(allowed);
  const { video, ...facts } = _local ?? {};
  Object.assign(claim, { local: facts, video });
  if (!result.cancelled) return { status: 'completed', result, error: '' };
  return { status: 'cancelled', result, error: result.cancel_reason || 'stopped before it finished' };
}

/** The outcome after an error. If the service is stopping, an effect that has begun may be half done. */
function failed({ signal, hasStarted = false }: Claim, failure: unknown): Outcome {
  const error = cut(messageOf(failure), 500);
  if (!signal.aborted) return { status: 'failed', result: null, error };
  const code = hasStarted ? 'outcome_unknown' : 'not_started';
  return { status: 'cancelled', result: { code, may_have_partial_effects: hasStarted }, error };
}

/** Reports and logs the outcome. Each step runs even if one fails: a full disk must not hide what happened. */
async function finish(claim: Claim, outcome: Outcome) {
  const { action, ownerFiles, video } = claim;
  const { id, kind, agent_name, run_id, conversation_id } = action;
  const row = rowOf(kind);
  const isLogged = !(row && 'leavesNoRow' in row);
  const writeRow = isLogged && noteOutcome(action, activityRow(claim, outcome));
  // logged before the report, which may take long: until then, a restore would take the agent's changes for the owner's
  await tellPlatform(claim, outcome, () => writeRow && writeRow(ownerFiles.record));
  countActionDone();
  const { status } = outcome;
  raise('action:done', { id, kind, status, agent_name, run_id, conversation_id, ...(video && { video }) });
}

async function tellPlatform(claim: Claim, outcome: Outcome, log: () => unknown = () => {}) {
  const { id } = claim.action;
  await despiteFailure('journal', () => journal.markResultPending(id, outcome));
  await despiteFailure('activity log', log);
  const arrived = await report(claim, outcome);
  await despiteFailure('journal', () => (arrived ? journal.markAcknowledged(id) : journal.bumpAttempt(id)));
}

/** Sends the report to the platform, also while the service stops. A report that fails waits in the journal. */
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

function activityRow(claim: Claim, { status, error }: Outcome): ActionRow {
  const { action, identity, trail, local, still_open, not_undoable } = claim;
  const facts = {
    ...trail,
    status,
    error: cut(error, 300),
    ...local,
    ...(still_open && { still_open }),
    ...(not_undoable && { not_undoable }),
  };
  return { type: 'action', owner_id: identity.owner_id, ...originOf(action), kind: action.kind, ...facts };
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
