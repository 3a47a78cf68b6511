/**
 * Finds out which changes of an agent can't be taken back without a loss to what stays. The owner's page may show a
 * picture by its new name, for example, or a line or an e-mail may be nowhere else. Or an agent has converted the disk
 * of a virtual machine, and the owner has worked there since: only the machine's new settings name the new disk.
 */
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { lstat, readBeginning, readFile, readlink } from '../foundation/exact-names.ts';
import { isThere } from '../foundation/file-errors.ts';
import { CLOCK_STEP_MS } from '../foundation/file-facts.ts';
import { withinReach, type TwoVersions } from '../foundation/file-pieces.ts';
import { checkoutAround } from '../permissions/repositories-around.ts';
import type { PlannedFile } from '../shared/records/restore.ts';
import { changedByAgents, deletedByAgents } from './agents-changes.ts';
import { leadingElsewhere } from './data-elsewhere.ts';
import { realFolder } from './deleted-folder.ts';
import { withFetchedCommits } from './fetched-commits.ts';
import { foldersAbove, survey, type SurveyedFile } from './folder-survey.ts';
import { digestsOnce, sameContentAmong, sizeOf } from './same-content.ts';
import { numberedWith } from './numbered-anew.ts';
import { withNewKeys } from './new-keys.ts';
import { mayHold, withMovedLines, withOnlyLetters } from './only-copies.ts';
import type { OwnersChanges } from './owners-changes.ts';
import { mayHaveText } from './packed-content.ts';
import { isOfUndo, type Checkpoint } from './point-store.ts';
import { calledBeside, namedAnew, withNameOf } from './renamed-files.ts';
import { filtersIn } from './storage-settings.ts';
import { isSynchronizedList } from './synchronized.ts';
import { writtenToFit } from './written-to-fit.ts';

/** A file that has changed. `saved` is the version that it gets if the change is taken back; empty if there is none. */
export interface Change extends TwoVersions {
  /** What taking the change back does with the file. */
  does: PlannedFile['does'];
  /** Set if the `saved` version also has what others have committed since; see `uncommitted-work.ts`. */
  hasFetched?: boolean;
}

interface Known {
  /** The folder with the files. */
  folder: string;
  /** The restore point from before the changes. Missing if these are only the differences from a private copy. */
  point?: Pick<Checkpoint, 'id' | 'at_ms' | 'reason' | 'manifest' | 'excluded' | 'repositories'>;
  /** Copies of versions that don't come back, besides the `saved` versions of files that stay. */
  away?: string[];
  hadContentOf?: OwnersChanges['hadContentOf'];
}

interface ForRules extends Known {
  /** Gives a file's digest. All rules share it, so that each file is read only once. */
  digestOf: ReturnType<typeof digestsOnce>;
}

type Rule = <File extends Change>(
  taken: File[],
  staying: Change[],
  known: ForRules,
) => Promise<Iterable<File>>;

/** Each rule finds files of `taken` that must stay. The next rules then count these files among `staying`. */
const RULES: Rule[] = [
  inContinuedRows,
  withContentOfOthers,
  leadingOutside,
  leadingToOldData,
  inPlaceOfLinks,
  namedByOthers, // after the settings that lead to new data, since these may name more new files
  withLinesOfOthers,
  numberedWith,
  writtenToFit,
  leftOfUnsaved,
  fromElsewhere,
  withNewKeys,
  withFilters,
  archivesInRows, // last, since an archive names all files that are packed in it, which may go nevertheless
];

/**
 * A restore or undo would take back the changes `taken`, and leave the changes `staying`, including the owner's.
 * Returns those in `taken` that must stay as well, since files that stay need them. A deleted file that would come back
 * is also among these if its content would then be there twice, or if it only fits the earlier version of a file that
 * stays.
 */
export async function neededFiles<File extends Change>(
  taken: File[],
  staying: Change[],
  known: Known,
): Promise<File[]> {
  const needed = new Set<File>();
  const forRules = { ...known, digestOf: digestsOnce() };
  /** How many files were needed when each rule was applied last. */
  const sizes = new Map<Rule, number>();
  for (const findNeeded of RULES) {
    if (sizes.get(findNeeded) === needed.size) continue; // it would only find the same again
    sizes.set(findNeeded, needed.size);
    const left = taken.filter((file) => !needed.has(file));
    for (const file of await findNeeded(left, [...staying, ...needed], forRules)) needed.add(file);
  }
  return [...needed];
}

/** The digits in a file's name. */
const DIGITS = /\d+(?=[^\\/]*$)/g;
/** Sorts "backup 2" before "backup 10". */
const inOrder = new Intl.Collator(undefined, { numeric: true });
/** The names in a row differ only in their digits. */
const rowOf = (path: string) => path.replace(DIGITS, '0');

/**
 * New files in rows that others have continued since, such as backups of which each has only what is new since the one
 * before, or numbered invoices.
 */
async function inContinuedRows<File extends Change>(
  taken: File[],
  staying: Change[],
  { point, digestOf }: ForRules,
) {
  const isNew = ({ does }: Change) => does === 'remove';
  const rows = new Set(taken.filter(isNew).map(({ present }) => rowOf(present)));
  const later = staying.filter((file) => isNew(file) && rows.has(rowOf(file.present)));
  if (!point || !later.length) return [];
  const byAgents = await changedByAgents(point.at_ms);
  const lastOf = new Map<string, string>();
  for (const file of later.sort((a, b) => inOrder.compare(a.present, b.present)))
    if (!byAgents.has(file.present)) lastOf.set(rowOf(file.present), file.present);
  const isContinued = ({ present }: Change) => inOrder.compare(present, lastOf.get(rowOf(present)) ?? '') < 0;
  const continued = taken.filter((file) => isNew(file) && isContinued(file));
  return notOnlyMoved(continued, taken, digestOf);
}

/** How the names of archives end, also of encrypted ones. */
const ARCHIVE = /\.(zip|7z|rar|tar|t[gbx]z|gz|bz2|xz|zst)(\.(gpg|age))?$/i;

/**
 * Archives that agents have added to rows which were there before. If they ran the owner's backup program, its list of
 * what is saved may be in another folder, so that no later backup has what is in these.
 */
async function archivesInRows<File extends Change>(
  taken: File[],
  _: Change[],
  { folder, point, digestOf }: ForRules,
) {
  const made = taken.filter(({ does, present }) => does === 'remove' && ARCHIVE.test(present));
  if (!point || !made.length) return [];
  const before = [...(point.manifest ?? []), ...(point.excluded ?? [])];
  const rows = new Set(before.map((rel) => rowOf(join(folder, rel))));
  const byAgents = await changedByAgents(point.at_ms);
  const added = made.filter(({ present }) => rows.has(rowOf(present)) && byAgents.has(present));
  return notOnlyMoved(added, taken, digestOf);
}

/** Leaves out files that an agent has only moved, since they come back in their old places. */
async function notOnlyMoved<File extends Change>(
  files: File[],
  taken: File[],
  digestOf: ForRules['digestOf'],
) {
  const back = taken.flatMap(({ does, saved }) => (does === 'recreate' ? saved : []));
  const comesBackAs = await sameContentAmong(back, digestOf);
  const others: File[] = [];
  for (const file of files) if (!(await comesBackAs(file.present)).length) others.push(file);
  return others;
}

/**
 * Files with the content of a file that won't come back, since the owner has deleted it or put another in its place. An
 * agent moved last month's report to the archive, for example, before the owner wrote this month's, and may have
 * changed it there.
 */
async function withContentOfOthers<File extends Change>(
  taken: File[],
  staying: Change[],
  { away = [], hadContentOf, digestOf }: ForRules,
) {
  const needed = new Set<File>();
  const copies = [...away, ...staying.map(({ saved }) => saved)];
  if (!copies.length) return needed;
  const back = new Map(taken.map((file) => [file.saved, file]));
  const present = new Map(taken.flatMap((file) => (file.does === 'recreate' ? [] : [[file.present, file]])));
  const comesBackAs = await sameContentAmong([...back.keys()], digestOf);
  const staysAs = await sameContentAmong(staying.map(placeOf), digestOf);
  const placesOf = await sameContentAmong([...present.keys()], digestOf);
  const lost: string[] = [];
  // `copies` grows during the loop: the saved version of a needed file doesn't come back, so a file that has this
  // content now must stay too
  for (const copy of copies) {
    const comesBack = (await comesBackAs(copy)).some((other) => !needed.has(back.get(other)!));
    if (comesBack || !(await sizeOf(copy)) || (await staysAs(copy)).length) continue;
    lost.push(copy);
    for (const file of (await placesOf(copy)).map((place) => present.get(place)!)) {
      if (!needed.has(file)) copies.push(file.saved);
      needed.add(file);
    }
  }
  for (const [place, file] of lost.length ? present : [])
    if (!needed.has(file) && file.does === 'remove' && (await hadContentOf?.(lost, place))) needed.add(file);
  return needed;
}

/**
 * Files that an agent made or renamed, if a file that stays mentions their new names or belongs to them by its own: see
 * `renamed-files.ts`.
 */
async function namedByOthers<File extends Change>(
  taken: File[],
  staying: Change[],
  { folder, point, digestOf }: ForRules,
) {
  const needed = new Set<File>();
  const documents: Change[] = [];
  const earlierLike = await sameContentAmong(
    staying.map(({ saved }) => saved),
    digestOf,
  );
  for (const file of staying)
    // a document that was only renamed has its old text, so an agent's new names can't be in it
    if ((await sizeOf(file.present)) && !(await earlierLike(file.present)).length) documents.push(file);
  const made = documents.length ? taken.filter(({ does }) => does === 'remove') : [];
  if (!made.length) return needed;
  const copies = new Map(
    taken.flatMap((file) => (file.does === 'recreate' && file.saved ? [[file.saved, file]] : [])),
  );
  const copiesOf = await sameContentAmong([...copies.keys()], digestOf);
  const renamed: { from: string; to: string; file: File; old: File | undefined }[] = [];
  for (const file of made) {
    const alike = await copiesOf(file.present);
    const sameName = alike.findIndex((copy) => nameOf(copies.get(copy)!) === nameOf(file));
    // each old file counts for one new file only: in an audio project, hundreds of files may hold the same silence
    const [copy = ''] = alike.splice(Math.max(0, sameName), 1);
    const old = copies.get(copy);
    // even if no old file has the same content, an agent may have made this one from an old file: a smaller picture,
    // for example, or the document in another format
    const from = old ? relative(folder, old.present) : '';
    renamed.push({ from, to: relative(folder, file.present), file, old });
  }
  const isOfDocument = withNameOf(
    documents.flatMap(({ does, present }) => (does === 'remove' ? present : [])),
  );
  const beside = renamed.filter(({ to }) => isOfDocument(join(folder, to)));
  // a new document may as well belong to a file that was there before and comes back
  const isOfSaved = withNameOf(beside.length ? (point?.manifest ?? []) : []);
  const named = [
    ...(await namedAnew(renamed, documents, folder)),
    ...beside.filter(({ to }) => !isOfSaved(to)),
  ];
  for (const { file, old } of named) {
    needed.add(file);
    if (old) needed.add(old);
  }
  // Some come back as well, beside their new names: a photo if its earlier rating does, which is useless without it, and a
  // picture if a page comes back that shows it by its old name.
  const back = taken.filter((file) => file.does !== 'remove' && !needed.has(file));
  const isOfBack = withNameOf(back.map(placeOf));
  const formerNames = named.flatMap(({ from, to, old }) => (old ? { from: to, to: from, old } : []));
  const formerVersions = back.map(({ present, saved }) => ({ present: saved, saved: present }));
  for (const { old } of [
    ...formerNames.filter((each) => isOfBack(each.old.present)),
    ...(await namedAnew(formerNames, formerVersions, folder)),
  ])
    needed.delete(old);
  const others = renamed.filter(({ file }) => !needed.has(file));
  // an agent's copies of pictures stay if the owner's new document uses them. The original pictures aren't added to
  // `needed`: they come back, since the old document comes back too and uses them
  for (const { file } of await calledBeside(others, documents.map(placeOf), folder)) needed.add(file);
  return needed;
}

const placeOf = ({ present }: Change) => present;

const nameOf = ({ present }: Change) => basename(present);

/** Files that lead to a database outside the folder: see `data-elsewhere.ts`. */
async function leadingOutside<File extends Change>(taken: File[], _: Change[], { folder, point }: Known) {
  return point ? leadingElsewhere(taken, folder, point) : [];
}

/** The first bytes of a disk image that may hold only the changes to another image, which it names. */
const DISK_ON_ANOTHER = 'QFI\xfb';

/**
 * Settings, programs and links that lead to data on which the owner has worked since, and deleted disk images that hold
 * only changes to the former version of such data. An agent may have converted a virtual machine's disk, for example,
 * and have entered the new one in the machine's settings. If only the settings went back, the machine would start with
 * the old disk, without all that the owner has done on the new one. Or accounts include a file for the new year.
 */
async function leadingToOldData<File extends Change>(
  taken: File[],
  staying: Change[],
  { folder, point }: Known,
) {
  const namesOf = (files: Pick<Change, 'present'>[]) =>
    files.map(({ present }) => ({ from: '', to: relative(folder, present) }));
  const calls = async (version: TwoVersions, files: Pick<Change, 'present'>[]) =>
    (await namedAnew(namesOf(files), [version], folder)).length > 0;
  const back = taken.filter(({ does }) => does === 'recreate');
  const made = staying.filter(({ does }) => does === 'remove');
  const replaced = staying.filter(({ does }) => does === 'replace');
  const unfit: File[] = [];
  for (const file of replaced.length ? back : []) {
    const beginning = await readBeginning(file.saved, DISK_ON_ANOTHER.length).catch(() => Buffer.of());
    const isOnAnother = beginning.toString('latin1') === DISK_ON_ANOTHER;
    if (isOnAnother && (await calls({ present: file.saved, saved: '' }, replaced))) unfit.push(file);
  }
  const isSought = made.length + unfit.length > 0;
  const { near, beyond } = await withinReach(isSought ? taken.filter(({ does }) => does === 'replace') : []);
  const needed = [...unfit];
  const places = new Set(made.map(placeOf));
  for (const file of made.length ? taken.filter(({ does }) => does !== 'remove') : []) {
    const target = await readlink(file.present).catch(() => ''); // most are no links
    if (target && places.has(resolve(dirname(file.present), target))) needed.push(file);
  }
  for (const file of back.length + unfit.length ? beyond : [])
    if (await mayHaveText(file.present)) needed.push(file);
  // the names of new files are rarely found, so all files are searched for them at once first
  const called = await namedAnew(namesOf(made), near, folder);
  const gone = taken.filter(({ does }) => does === 'remove');
  const namesBack = new Set(back.map(nameOf));
  const former = [...back, ...(point?.manifest ?? []).map((rel) => ({ present: join(folder, rel) }))];
  for (const file of called.length || unfit.length ? near : []) {
    const version = { present: file.saved, saved: file.present };
    const now = await namedAnew(called, [file], folder);
    const isMoved = now.some(({ to }) => namesBack.has(basename(to)));
    // if it also names new files that go, it can't stay: a website's menu would lead to missing pages
    const leads = now.length > 0 && (!(await calls(file, gone)) || (await calls(version, former)));
    if (isMoved || leads || (await calls(version, unfit))) needed.push(file);
  }
  return needed;
}

/**
 * New links to folders in which something has changed since the link was made, with the files that would come back in the
 * link's place. An agent may have moved the photos to a larger disk, for example, and the owner has added others there.
 */
async function inPlaceOfLinks<File extends Change>(taken: File[]) {
  const needed: File[] = [];
  const back = taken.filter(({ does }) => does === 'recreate');
  const places = foldersAbove(back.map(placeOf));
  for (const link of taken) {
    if (
      link.does !== 'remove' ||
      !places.has(link.present) ||
      !(await readlink(link.present).catch(() => ''))
    )
      continue;
    const { ctimeMs: madeAt } = await lstat(link.present);
    const target = await realFolder(link.present);
    const found = target ? await survey(target, { entersHistory: false }) : undefined;
    const isNewer = ({ ctimeMs }: SurveyedFile) => ctimeMs > madeAt + CLOCK_STEP_MS;
    // with too many files only part of the folder was read
    if (found && (!found.complete || found.files.some(isNewer)))
      needed.push(link, ...back.filter(({ present }) => present.startsWith(link.present + sep)));
  }
  return needed;
}

/** Files to which an agent has moved lines of others: see `only-copies.ts`. */
async function withLinesOfOthers<File extends Change>(
  taken: File[],
  staying: Change[],
  { digestOf }: ForRules,
) {
  const staysAs = await sameContentAmong(staying.map(placeOf), digestOf);
  const shortened: Change[] = [];
  for (const file of staying) if (file.saved && !(await staysAs(file.saved)).length) shortened.push(file);
  return notOnlyMoved(await withMovedLines(taken, shortened), taken, digestOf);
}

/**
 * New files that may be all that is left of others: any new one if an agent has deleted a file that was too large for the
 * restore point, since it may have joined or converted that, or another form of a photo that the owner leaves deleted.
 */
async function leftOfUnsaved<File extends Change>(
  taken: File[],
  staying: Change[],
  { folder, point }: Known,
) {
  const back = new Map(taken.flatMap((file) => (file.does === 'recreate' ? [[file.present, file]] : [])));
  const excluded = (point?.excluded ?? []).map((rel) => join(folder, rel));
  const unsaved = [...new Set([...excluded, ...back.keys()])].filter((place) => !back.get(place)?.saved);
  const deleted = await deletedByAgents(unsaved, point?.at_ms ?? 0);
  const gone = [...deleted];
  for (const place of unsaved) if (!(await isThere(place))) gone.push(place);
  const staysGone = staying.flatMap(({ does, present }) => (does === 'recreate' ? present : []));
  const left = point ? await deletedByAgents(staysGone, point.at_ms) : [];
  const needed: File[] = [];
  for (const file of gone.length + left.length ? taken : [])
    if (
      file.does === 'remove' &&
      (deleted.length || (await mayHold(file.present, gone)) || (await mayHold(file.present, left)))
    )
      needed.push(file);
  return needed;
}

/**
 * Files that have got e-mails or commits from elsewhere, such as a mail server, and the lists of what was last found
 * there: by an earlier list, the next synchronization would delete the files that a restore has brought back. None when
 * the owner takes back a restore: the restore point from which it brought back the files still has them.
 */
async function fromElsewhere<File extends Change>(
  taken: File[],
  staying: Change[],
  { folder, point }: Known,
) {
  if (!point || isOfUndo(point)) return [];
  const without = taken.filter(({ hasFetched }) => !hasFetched);
  const fetched = await withFetchedCommits(without, staying, { folder, point });
  const lists: File[] = [];
  for (const file of taken)
    if (file.does === 'replace' && (await isSynchronizedList(file.present))) lists.push(file);
  return [...(await withOnlyLetters(taken)), ...fetched, ...lists];
}

/** Files that let git store others through a program such as Git LFS: its list of them, and hooks. */
const OF_FILTERS = /[/\\](\.gitattributes|\.git[/\\]hooks[/\\][^/\\]+)$/;

/**
 * The `OF_FILTERS` that an agent has added, if files were committed so. These commits stay, and without the hooks, for
 * example, `git push` would send them without the films that Git LFS keeps.
 */
async function withFilters<File extends Change>(taken: File[], _: Change[], { point }: Known) {
  const needed: File[] = [];
  const textOf = async (path: string) => String(await readFile(path).catch(() => ''));
  for (const file of point ? taken : []) {
    if (file.does === 'recreate' || !OF_FILTERS.test(file.present)) continue;
    const [has, had] = [await textOf(file.present), await textOf(file.saved)];
    const filters = await filtersIn(checkoutAround(dirname(file.present)).data);
    if (filters.some((name) => has.includes(name) && !had.includes(name))) needed.push(file);
  }
  return needed;
}
