/**
 * The owner and agents work in a business's folders at random: with whole folders, links, permissions and old dates. In
 * between and at the end the owner restores the folder or undoes a change. Every line names who wrote it, so the test
 * knows what has to be there afterwards. `failuresOf` tells how to try more cases.
 */
import '../../../tests/support/no-other-programs.ts';
import * as files from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import {
  ACTIONS,
  differences,
  isFolder,
  isSame,
  makeFirst,
  readTree,
  type Entry,
  type Tree,
} from '../../../tests/support/folder-work.ts';
import { openRestores } from '../../../tests/support/owners-restores.ts';
import { contains, inShort, openTexts, type Document } from '../../../tests/support/owners-texts.ts';
import {
  failuresOf,
  passTime,
  wordsOf,
  type Event,
  type Pick,
  type Trial,
} from '../../../tests/support/random-cases.ts';
import { agentWrites, origin, talk } from '../../../tests/support/work-place.ts';
import { isTextName } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes } from './conversation-changes.ts';
import { placeOf } from './place-record.ts';
import { openCopy } from './private-copy.ts';
import { choose } from './work-places.ts';

/**
 * Omar's conversation works in the same folder as Maya's, and Clara's only in `docs`. Nina works in a private copy,
 * until the owner brings her changes into the folder ("nina bring").
 */
const AGENTS = ['maya', 'omar', 'clara', 'nina'] as const;
type Agent = (typeof AGENTS)[number];
type Who = 'owner' | Agent;
type Happens = Event<Who>;

/** Maps the words that the cases use to file names that look alike in a text or aren't valid text. */
const REAL_NAMES: Record<string, string> = { composed: '\u00e9', decomposed: 'e\u0301', bytes: '\udce9' };
const PLACES = 'a b A docs docs/a docs/c docs/in docs/in/d old old/a old/in Docs plans latest'.split(' ');
const ODD_PLACES = ['composed', 'decomposed', 'bytes', 'docs/bytes', 'docs/composed', 'bytes/a'];
const HAS_TWO = ['move', 'copy', 'merge', 'link', 'name'];
const ACTS = {
  owner:
    'write edit edit save save copy move move merge delete link name close share start folder date unpack',
  agent:
    'write edit write_file edit_file copy move move merge delete delete link name close share start folder date unpack',
};
const ENDS = ['restore', 'restore', 'undo'] as const;

function make(pick: Pick) {
  const places = pick([PLACES, PLACES, [...PLACES, ...ODD_PLACES]]);
  const whos = pick([
    ['owner', 'maya'],
    ['owner', 'owner', 'maya', 'maya', 'omar', 'clara'],
    ['owner', 'maya', 'nina', 'nina'],
  ] as const);
  const event = (): Happens => {
    const who = pick(whos);
    const acts = who === 'owner' ? ACTS.owner : ACTS.agent;
    const act = who === 'nina' && pick([1, 2, 3]) === 1 ? 'bring' : pick(acts.split(' '));
    return { who, act, file: pick(places), to: pick(places), how: pick(['run', '', '']) };
  };
  const inBetween = pick([false, true]);
  const any = () =>
    inBetween && pick([1, 2, 3, 4]) === 1 ? eventOf(pick(ENDS), pick([0, 1, 2, 3])) : event();
  const events = Array.from({ length: pick([4, 6, 8, 10, 12, 14]) }, any);
  return { events };
}

/** An event in which the owner restores a restore point or undoes a change, as `act` says; `which` is its number. */
const eventOf = (act: string, which: number): Happens => ({
  how: '',
  who: 'owner',
  act,
  file: String(which),
  to: '',
});

/** Sequences that once showed a fault. */
const KNOWN = `
  maya delete docs/in, maya write docs/in: restore 0
  maya delete docs/a, maya move docs/in docs/a: undo 0
  owner delete docs/c, omar link latest docs/c: restore 0
  omar delete docs/a, maya write_file docs/a: restore 1
  omar merge docs/a docs/c, owner restore 1: restore 0
  maya merge latest docs/in/d, owner undo 2: restore 0
  maya move docs old, maya link docs docs: restore 0
  omar delete docs, owner name a docs: restore 0
  owner date docs/a, maya folder old: restore 0
  maya write_file a, run maya folder b, owner undo 0: restore 0
  nina move docs/in/d Docs, owner move docs/in b, nina bring: restore 0
  nina move docs/c latest, nina bring: restore 0
  maya move docs/a docs/c, run maya close docs/c: restore 0
  maya move docs/a b, maya write docs/a, owner delete b: restore 0
  maya move docs/a b, owner undo 0, maya merge latest docs: restore 0
  maya edit a, run maya start a, owner restore 1: restore 0
  nina edit_file docs/in/d, nina bring A, maya date docs/in/d: restore 0
  omar delete docs, owner move latest docs: restore 2
  omar delete docs, owner link a docs: restore 0`;

const shown = (entry: Entry | undefined) =>
  entry
    ? `${inShort(entry.text)} ${entry.mode.toString(8)}${entry.time && entry.time < 1.1e12 ? ' old' : ''}`
    : 'nothing';
const changesIn = (before: Tree, after: Tree) =>
  differences(before, after)
    .map((path) => `${path}=${shown(after.get(path))}`)
    .join(', ');
const textsIn = (tree: Tree) => Object.fromEntries([...tree].map(([path, { text }]) => [path, text]));

/** Something that happened in the folder. */
interface Happened {
  who: Who | 'app';
  before: Tree;
  /** The paths that were changed. */
  changed: string[];
  /** Old and new paths of what was moved or copied. */
  pairs: [string, string][];
}

/**
 * Returns a function that tells who has changed the file at a path, or a file that was copied or moved to or from
 * there.
 */
function touchedBy(happened: Happened[]): (path: string) => Set<Happened['who']> {
  const groups = new Map<string, Set<string>>();
  const groupOf = (path: string) => groups.get(path) ?? new Set([path]);
  for (const [from, to] of happened.flatMap(({ pairs }) => pairs)) {
    const joined = new Set([...groupOf(from), ...groupOf(to)]);
    for (const path of joined) groups.set(path, joined);
  }
  return (path) =>
    new Set(
      happened.flatMap(({ who, changed }) => (changed.some((each) => groupOf(path).has(each)) ? who : [])),
    );
}

/** Plays a case and notes the faults that it shows. */
async function tryOut(trial: Trial<Happens>) {
  const { events, end, which, number, folder, story, faults } = trial;
  const { documents, places, leftByAgents, newLine, judgeDeleted, ...texts } = openTexts(trial);
  makeFirst(folder, newLine('O'));
  const conversations = { maya: folder, omar: folder, clara: join(folder, 'docs'), nina: folder };
  const whoseIs = (who: Agent) => ({ ...talk, conversation: `${who} ${number}` });
  const talks = AGENTS.map(whoseIs);
  for (const who of AGENTS) await choose(whoseIs(who), conversations[who]);
  const read = () => readTree(folder);
  const first = read();

  const happened: Happened[] = [];
  /** The documents in whose place the owner has put another file. */
  const replaced = new Set<Document>();
  /** The texts that the owner has written, copied or moved. */
  const ownersTexts = new Set<string>();
  function begin(path: string, text: string) {
    const known = places.get(path);
    if (known) replaced.add(known);
    texts.begin(path, text);
  }
  for (const [path, { text, mode }] of first) if (mode && text !== '/') begin(path, text);

  let told = first;
  /** Tells what has changed in the folder since it was last told. */
  function tell(what: string) {
    const after = read();
    story.push(`${what}: ${changesIn(told, after)}`);
    told = after;
  }
  const owner = openRestores<{ tree: Tree; since: number }>(trial, { tell, mayFail: true });
  const { saved, asked } = owner;

  /** Notes what somebody has done, in a file or in all files of a folder. */
  function note(event: Happens, before: Tree) {
    const { who, act, file, to } = event;
    const [after, isOwner] = [read(), who === 'owner'];
    const changed = differences(before, after);
    const inside = [...before.keys()].filter((path) => path === file || pathBelow(`/${file}`, `/${path}`));
    const pairs = inside.map((path): [string, string] => [path, to + path.slice(file.length)]);
    const isMoved = act === 'move' || act === 'merge';
    const moved = new Map<string, Document>();
    const isFile = (path: string, tree = after) => Boolean(tree.get(path)?.mode) && !isFolder(tree.get(path));
    if (HAS_TWO.includes(act))
      for (const [from, path] of pairs) {
        const old = after.get(path)?.text === before.get(path)?.text ? undefined : places.get(path);
        if (isOwner && old) replaced.add(old);
        if (!isFile(from, before) || after.get(path)?.text !== before.get(from)?.text) continue;
        const document = places.get(from);
        if (act === 'link') continue;
        if (isOwner && act === 'copy') begin(path, after.get(path)!.text);
        if (!isMoved && act !== 'name') continue;
        places.delete(path);
        if (document) moved.set(path, document);
        if (isMoved && !after.has(from)) places.delete(from);
      }
    for (const [path, document] of moved) places.set(path, document);
    for (const path of changed) {
      if (!isOwner && after.has(path) && !isFile(path)) places.delete(path); // a link or folder has its name now
      const [document, text = ''] = [places.get(path), after.get(path)?.text];
      if (act === 'delete' && !after.has(path)) {
        places.delete(path);
        if (isOwner && document && ![...places.values()].includes(document))
          document.deletedAt = happened.length;
      } else if (isFile(path) && !HAS_TWO.includes(act) && text !== before.get(path)?.text) {
        if (isOwner && document) document.newest = text;
        else if (isOwner) begin(path, text);
        document?.texts.add(text);
      }
      // what the owner has brought from another agent's copy doesn't become this agent's work by a new date alone
      if (!isOwner && isFile(path) && text !== before.get(path)?.text) leftByAgents.add(path + text);
      if (isOwner) ownersTexts.add(text);
    }
    happened.push({ who, before, changed, pairs: HAS_TWO.includes(act) && act !== 'link' ? pairs : [] });
    tell(wordsOf(event, HAS_TWO));
  }

  /** Notes what the app has changed for the owner: documents may be at their earlier places again. */
  function noteApps(before: Tree, after: Tree, isUndo = false) {
    const changed = differences(before, after);
    happened.push({ who: 'app', before, changed, pairs: [] });
    // what an undo has brought back is the owner's choice, so a restore may leave it
    if (isUndo) happened.push({ who: 'owner', before, changed, pairs: [] });
    for (const path of changed) {
      const text = after.get(path)?.text ?? '';
      if (text === before.get(path)?.text) continue;
      const all = documents.filter((each) => each.texts.has(text) && !replaced.has(each));
      places.delete(path);
      const here = all.find((one) => ![...places.values()].includes(one)) ?? all[0];
      if (here) places.set(path, here);
      if (here && isUndo) delete here.deletedAt;
    }
  }

  let countRuns = 0;
  async function work(event: Happens) {
    const { who, act, how } = event;
    const base = who === 'clara' ? 'docs/' : '';
    const real = (path: string) =>
      base +
      path
        .split('/')
        .map((name) => REAL_NAMES[name] ?? name)
        .join('/');
    const [file, to] = [real(event.file), real(event.to)];
    const root = who === 'nina' ? await copyOfNina() : folder;
    if (!root) return;
    const before = readTree(root);
    const isOwner = who === 'owner';
    if (act === 'bring') return bring();
    if (HAS_TWO.includes(act) && (file === to || `${to}/`.startsWith(`${file}/`) || !before.has(file)))
      return;
    // a file manager asks the owner before it replaces something, so this isn't done
    const areFolders = isFolder(before.get(file)) && isFolder(before.get(to));
    if (isOwner && HAS_TWO.includes(act) && before.has(to) && !(act === 'merge' && areFolders)) return;
    const isMade = ['write', 'write_file', 'edit_file', 'folder'].includes(act);
    if (!isMade && !(act === 'unpack' ? first : before).has(file)) return;
    if (['close', 'share', 'start'].includes(act) && !before.get(file)?.mode) return; // a link has no mode of its own
    const text = newLine(isOwner ? 'O' : 'A');
    if (['write', 'copy', 'move', 'merge', 'link', 'name', 'folder'].includes(act)) {
      const parent = parentOf(HAS_TWO.includes(act) ? to : file);
      if (parent && !isFolder(before.get(parent))) return;
    }
    function change() {
      const [place, target] = [join(root, file), join(root, to)];
      try {
        ACTIONS[act]!({ file: place, to: target, text, present: before.get(file), first, rel: file });
      } catch (failure) {
        if (!/^E[A-Z]+$/.test((failure as NodeJS.ErrnoException).code ?? '')) throw failure;
      }
    }
    if (isOwner) change();
    else {
      const place = who === 'nina' ? root : conversations[who];
      if (!files.lstatSync(place, { throwIfNoEntry: false })?.isDirectory()) return;
      if (how === 'run') countRuns++;
      const isTool = act.endsWith('_file');
      const isWritable = isTextName(file) && !isFolder(before.get(file)) && before.get(file)?.mode !== 0;
      if (isTool && !(isWritable && (!parentOf(file) || isFolder(before.get(parentOf(file)))))) return;
      const kind = isTool ? 'write_file' : 'run_command';
      const { conversation } = whoseIs(who);
      const ids = { ...origin, conversation_id: conversation, run_id: `${number} ${who} ${countRuns}` };
      const stop = await beforeStep(place, ids, { kind, agent_id: 'maya', place: [place] });
      await owner.noteNew({ tree: read(), since: happened.length });
      if (isTool) {
        const present = act === 'edit_file' ? (before.get(file)?.text ?? '') : '';
        await agentWrites(join(root, file), present + text, ids);
      } else change();
      await stop?.();
    }
    if (who === 'nina') story.push(`${wordsOf(event, HAS_TWO)}: ${changesIn(before, readTree(root))}`);
    else note({ ...event, file, to }, before);
    await passTime();
  }

  /** The folder when it was last the same as Nina's copy. */
  let common: Tree = new Map();
  async function copyOfNina(): Promise<string> {
    const open = placeOf(whoseIs('nina'))?.copy;
    if (!open && !files.existsSync(folder)) return '';
    if (!open) common = read();
    return (open ?? (await openCopy(whoseIs('nina')))).path;
  }
  /** Brings Nina's changes into the folder, except to files that have changed there too. */
  async function bring() {
    const open = placeOf(whoseIs('nina'))?.copy;
    if (!open) return;
    const [before, copy] = [read(), readTree(open.path)];
    const { failed, both } = await bringBack(whoseIs('nina'));
    const after = read();
    await owner.noteNew({ tree: before, since: happened.length });
    const changed = differences(before, after);
    happened.push({ who: 'nina', before, changed, pairs: [] });
    tell(`brought, failed: ${failed.join(', ')}`);
    for (const path of changed) {
      const [was, had] = [before.get(path), common.get(path)];
      if (!isFolder(was ?? after.get(path)) && was?.text !== had?.text)
        faults.push('what was brought replaced newer work');
      if (!after.has(path)) places.delete(path);
    }
    common = new Map([...common, ...changed.map((path): [string, Entry] => [path, after.get(path)!])]);
    for (const [path, { text, mode }] of copy)
      if (
        mode &&
        !failed.length &&
        before.get(path)?.text === common.get(path)?.text &&
        after.get(path)?.text !== text
      )
        if (
          !isFolder(copy.get(path)) &&
          before.get(path)?.mode !== 0 &&
          ![...changed, ...both].includes(path)
        )
          faults.push('a change was not brought');
    await passTime();
  }

  /** Whether a file has come back only under a name such as "a (2)", since another file has its name by now. */
  const isBeside = (path: string, after: Tree) =>
    /\(\d+\)/.test(path) &&
    [...after].every(([other, { text }]) => other === path || text !== after.get(path)?.text);

  /** Compares the folder with what is expected after the restore of a point. */
  function judgeRestore({ id, folder: place }: { id: string; folder: string }, before: Tree, after: Tree) {
    const base = pathBelow(folder, place);
    const { tree, since } = saved.get(id)!;
    const whoTouched = touchedBy(happened.slice(since, -1));
    for (const path of new Set([...before.keys(), ...after.keys(), ...tree.keys()])) {
      const touched = whoTouched(path);
      const isOwners = touched.delete('owner');
      const isAsked = [...asked].some(
        (each) => `${path}/`.startsWith(`${each}/`) || each.startsWith(`${path}/`),
      );
      if (isAsked || (isOwners && touched.size)) continue;
      const isInside = !base || path === base || path.startsWith(`${base}/`);
      const wanted = touched.size && isInside ? tree.get(path) : before.get(path);
      const now = after.get(path);
      if (isSame(now, wanted)) continue;
      if (!before.has(path) && isBeside(path, after)) continue;
      const hasFiles = (there: Tree) => [...there.keys()].some((other) => other.startsWith(`${path}/`));
      if (isFolder(now) && !wanted && hasFiles(after)) continue;
      // a folder that had files comes back only with one of them, and disappears only with an agent's file
      if (!now && isFolder(wanted) && (hasFiles(tree) || hasFiles(before))) continue;
      faults.push(touched.size ? "the agent's work stayed" : "the owner's file was changed");
      story.push(`${path} is ${shown(now)} instead of ${shown(wanted)}`);
    }
  }

  /** "Changes" has to list each text that agents have written and that is there, maybe again after a restore. */
  async function judgeChanges(after: Tree) {
    const rows = await Promise.all(talks.map(changes));
    const listed = new Set(rows.flatMap(({ files: all }) => all.map(({ path }) => pathBelow(folder, path))));
    for (const [path, { text }] of after)
      if (
        leftByAgents.has(path + text) &&
        text.includes('A') &&
        !ownersTexts.has(text) &&
        !listed.has(path)
      ) {
        faults.push("“Changes” lacks an agent's change");
        story.push(`${path} isn't listed: ${[...listed].join(', ')}`);
      }
  }

  /** The owner restores a point. Returns its id. */
  async function restoreAt(which: number): Promise<string> {
    const point = await owner.pointAt(which);
    if (!point) return '';
    const isFolderThere = files.existsSync(point.folder); // otherwise all of it comes back
    const before = read();
    const result = await owner.restoreTo(point.id);
    if (!result) return point.id;
    const after = read();
    saved.set(result.undo_point ?? '', { tree: before, since: happened.length });
    // a link can't come back in the place of a folder in which the owner keeps newer work
    const isKept = (failure: string) => {
      const path = join(pathBelow(folder, point.folder), failure.split(': ')[0]!);
      return [...asked].some((each) => each.startsWith(`${path}/`));
    };
    if (!result.failed.every(isKept)) faults.push('a file could not be restored');
    noteApps(before, after);
    if (!isFolderThere) return point.id;
    if (saved.has(point.id)) judgeRestore(point, before, after);
    // the restore may bring back what the owner had deleted before the point was taken: an agent may have put it there
    // again by then
    judgeDeleted({ before: textsIn(before), after: textsIn(after) }, saved.get(point.id)?.since ?? Infinity);
    await judgeChanges(after);
    return point.id;
  }

  async function undoAt(which: number) {
    const row = await owner.changeAt(whoseIs('maya'), which);
    if (!row) return;
    const before = read();
    const isUndone = await owner.undoChange(whoseIs('maya'), row);
    const after = read();
    noteApps(before, after, true);
    if (!isUndone) return;
    judgeDeleted({ before: textsIn(before), after: textsIn(after), undone: row.name });
    const changed = differences(before, after);
    // undoing a move brings the file or folder back to its old place
    const isMovedBack = (path: string) =>
      changed.some((other) => {
        const [from, to] = before.has(path) ? [path, other] : [other, path];
        return !after.has(from) && !before.has(to) && isSame(before.get(from), after.get(to));
      });
    for (const path of changed) {
      if (isMovedBack(path)) continue;
      const isAbove = row.name.startsWith(`${path}/`) && isFolder(after.get(path) ?? before.get(path));
      const isBeside = /\(\d+\)/.test(path) && !before.has(path);
      if (path !== row.name && !isAbove && !isBeside) faults.push('the undo changed another file');
    }
    await judgeChanges(after);
  }

  let lastPoint = '';
  for (const event of [...events, eventOf(end, which)]) {
    if (event.act === 'restore') lastPoint = (await restoreAt(Number(event.file))) || lastPoint;
    else if (event.act === 'undo') await undoAt(Number(event.file));
    else await work(event);
    if (faults.length) return;
  }

  const isThere = (text: string) => [...read().values()].some((entry) => contains(entry.text, text));
  const missing = documents.filter(
    (each) => each.deletedAt === undefined && !replaced.has(each) && !isThere(each.newest),
  );
  for (const { newest } of missing) {
    const isFound = (shown: string) => contains(shown, newest) || isThere(newest);
    if (await owner.canBeFound({ talks, isFound, restores: owner.restoresOfAsked(lastPoint) })) continue;
    faults.push("the owner's newest text is lost");
    story.push(`lost: ${inShort(newest)}`);
  }
}

const parentOf = (path: string) => (dirname(path) === '.' ? '' : dirname(path));

test('work with whole folders loses nothing of the owner’s', { timeout: 1e7 }, async () => {
  expect(await failuresOf({ known: KNOWN, make, ends: ENDS, withTwo: HAS_TWO, tryOut })).toBe('');
});
