/** Finds out whether something would be missing after an undo, so that the owner is asked first. */
import { basename, dirname, extname, join } from 'node:path';
import { pathBelow } from '../foundation/real-path.ts';
import { isBinaryFile } from '../foundation/text-file.ts';
import { deletedByAgents, movedFromUnsaved, versionOf } from './agents-changes.ts';
import { type ChangedFile, changedFiles, isAsLeft, isOf, isState } from './changed-files.ts';
import { isSince, survey } from './folder-survey.ts';
import { sameContentAmong } from './same-content.ts';
import { neededFiles, type Change } from './needed-files.ts';
import { hasOnlyLines, mayHold, mayPack } from './only-copies.ts';
import { ownersChanges } from './owners-changes.ts';
import type { Whose } from './place-record.ts';
import { allPoints, savedCopy } from './point-store.ts';
import { restorable, type Restorable } from './restorable.ts';
import { compareBytes } from './saved-file-state.ts';
import type { FileState } from './step-changes.ts';

type ToUndo = Pick<
  ChangedFile,
  'id' | 'at' | 'place' | 'before' | 'created' | 'left' | 'isBeneath' | 'owners'
> &
  Partial<Pick<ChangedFile, 'versions'>>;

/**
 * Whether files that stay need what an undo would take away (see `needed-files.ts`), or it may be nowhere else.
 * `former` is undone too: the change at the old place of a file that an agent has only moved here.
 */
export async function isNeeded(file: ToUndo, whose: Whose, former?: ChangedFile): Promise<boolean> {
  if (file.left === null) return false; // the file only comes back
  // if an agent has only moved the file here, the undo is refused for another reason: see `undoAtOnce`
  if (file.created && (await (await movedFromUnsaved(0))(file.place))) return false;
  const others = (await changedFiles(whose)).filter(({ id }) => id !== file.id);
  if (await mayBeAllThatIsLeft(file, others, former)) return true;
  const taken: Change[] = [];
  const staying: Change[] = [];
  for (const other of [file, ...others]) {
    const { id, place, before, created, left, owners } = other;
    // a file in which the owner has worked may stay, also if an agent has changed it since
    const mayStay = left !== null && owners !== undefined;
    // the last of several letters that were numbered anew doesn't come back beside a newer one without a question
    const isTaken =
      id === file.id || (file.created && id === former?.id) || (!mayStay && (await isAsLeft(other)));
    const does = created ? 'remove' : isTaken && left === null ? 'recreate' : 'replace';
    (isTaken ? taken : staying).push({ does, present: place, saved: before });
  }
  const earlier = (await allPoints()).filter(
    (point) =>
      point.at_ms <= file.at && isOf(whose, point) && pathBelow(point.folder, file.place) && !point.only,
  );
  const target = await restorable(earlier.at(-1)?.id ?? '');
  const isSaved = !('reason' in target);
  if (isSaved) staying.push(...(await changesBeside(target, [file, ...others])));
  const known = isSaved ? target : { folder: dirname(file.place), point: { id: '', at_ms: 0, reason: '' } };
  const needed = await neededFiles(taken, staying, known);
  return needed.some(({ does, present }) => does !== 'recreate' && present === file.place);
}

/**
 * Whether a file may be all that is left of others that the same conversation has deleted or replaced: its agent may have
 * packed, joined or converted them, or exchanged the names of two files.
 */
async function mayBeAllThatIsLeft(file: ToUndo, changed: ChangedFile[], former?: ChangedFile) {
  const present = file.place;
  if (former && (await compareBytes(copyOf(former), present)) === 'same') return false;
  const others = changed.filter(({ id }) => id !== former?.id);
  const deleted = others.filter(({ left, created }) => left === null && !created);
  const staying = others.filter(({ left }) => left !== null);
  const staysAs = await sameContentAmong(staying.map(placeOf));
  if (!former) {
    const replaced = staying.filter(({ first }) => first && hadVersion(file, first));
    const wasIn = await sameContentAmong([...deleted, ...replaced].map(copyOf));
    if ((await wasIn(present)).length && !(await staysAs(present)).length) return true;
  }
  const unmoved = new Set(await deletedByAgents(deleted.map(placeOf), 0));
  const gone: ChangedFile[] = [];
  for (const other of deleted)
    if (unmoved.has(other.place) && !(await staysAs(copyOf(other))).length) gone.push(other);
  // of a moved file, only what the agent has added to it counts
  const saved = former ? copyOf(former) : file.before;
  const isMadeAtOnce = !saved || former?.at === file.at;
  const ofOneCommand = (isMadeAtOnce ? gone : []).filter(({ at }) => at === file.at).map(placeOf);
  // one of them may have been moved here and changed
  const type = former ? '' : extname(present);
  if (type && ofOneCommand.some((place) => extname(place) === type)) return true;
  // others that were moved together with this file are at places of their own
  const moved = new Set(former && staying.filter(({ at }) => at === file.at).map(nameOf));
  const unfound = ofOneCommand.filter((place) => !moved.has(basename(place)));
  // they may be joined in any file that isn't a text, such as takes of a song
  if (unfound.length && ((await isBinaryFile(present)) || (await mayHold(present, unfound)))) return true;
  if (gone.length && (await mayPack({ present, saved }, gone.map(placeOf)))) return true;
  return hasOnlyLines({ present, saved }, gone.map(copyOf), staying.map(placeOf));
}

const placeOf = ({ place }: ChangedFile) => place;
const nameOf = ({ place }: ChangedFile) => basename(place);

/** Whether the conversation has left the file in this version, which is a digest or a state. */
const hadVersion = ({ versions = [] }: ToUndo, version: string | NonNullable<FileState>) =>
  versions.some((left) =>
    left && isState(left) && isState(version) && version
      ? versionOf(left) === versionOf(version)
      : left === version,
  );

const copyOf = ({ before, owners }: ChangedFile) => owners || before;

/** What the owner has changed in a folder since its restore point, and all new files, except those that are `known`. */
async function changesBeside(target: Restorable, known: ToUndo[]): Promise<Change[]> {
  const { point, folder } = target;
  const { files, links } = await survey(folder, { earlier: { ...point, files: point.manifest } });
  const times = new Map([...files, ...links].map(({ rel, ctimeMs }) => [rel, ctimeMs]));
  const owners = await ownersChanges(target);
  const isKnown = new Set(known.map(({ place }) => place));
  const isSaved = new Set(point.manifest);
  const found: Change[] = [];
  for (const rel of new Set([...isSaved, ...times.keys()])) {
    const present = join(folder, rel);
    if (isKnown.has(present) || !isSince(point, times.get(rel) ?? Infinity)) continue;
    const saved = isSaved.has(rel) ? savedCopy(point.id, rel) : '';
    const does = !saved ? 'remove' : times.has(rel) ? 'replace' : 'recreate';
    const { yours, isUndone } = saved ? await owners.of(present, saved) : {};
    if (!saved || (yours && !isUndone)) found.push({ does, present, saved });
  }
  return found;
}
