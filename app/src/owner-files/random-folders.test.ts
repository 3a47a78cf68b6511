/**
 * The owner and agents work in a business's folders at random: with whole folders, links, permissions and old dates. In
 * between and at the end the owner restores the folder or undoes a change. Every line names who wrote it, so the test
 * knows what has to be there afterwards. `failuresOf` tells how to try more cases.
 */
import '../../../tests/support/no-other-programs.ts';
import * as files from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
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
import { failuresOf, type Pick } from '../../../tests/support/random-cases.ts';
import { origin, talk } from '../../../tests/support/work-place.ts';
import { isTextName } from '../foundation/exact-names.ts';
import { pathBelow } from '../foundation/real-path.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { bringBack } from './bring-back.ts';
import { changes, difference, undo } from './conversation-changes.ts';
import { placeOf } from './place-record.ts';
import { openCopy } from './private-copy.ts';
import { list, preview, restore } from './restore-points.ts';
import { writeUndoably } from './undoable-write.ts';
import { choose } from './work-places.ts';

/**
 * Omar's conversation works in the same folder as Maya's, and Clara's only in `docs`. Nina works in a private copy, until
 * the owner brings her changes into the folder ("nina bring").
 */
type Agent = 'maya' | 'omar' | 'clara' | 'nina';
type Who = 'owner' | Agent;
interface Event {
  who: Who;
  act: string;
  file: string;
  to: string;
  isNewRun: boolean;
}
interface Case {
  events: Event[];
}

/** How many rows of “Changes” are looked at, with those that show only after an undo. */
const MOST_LOOKED_AT = 12;
/** The names in the cases whose real names can't be told apart in a text, or aren't one. */
const REAL_NAMES: Record<string, string> = { composed: '\u00e9', decomposed: 'e\u0301', bytes: '\udce9' };
const PLACES = 'a b A docs docs/a docs/c docs/in docs/in/d old old/a old/in Docs plans latest'.split(' ');
const ODD_PLACES = ['composed', 'decomposed', 'bytes', 'docs/bytes', 'docs/composed', 'bytes/a'];
const HAS_TWO = ['move', 'copy', 'merge', 'link', 'name'];
const ACTS = {
  owner: 'write edit edit save save copy move move merge delete link name close share folder date unpack',
  agent:
    'write edit write_file edit_file copy move move merge delete delete link name close share folder date unpack',
};
const ENDS = ['restore', 'restore', 'undo'];

function makeCase(pick: Pick): Case {
  const places = pick([PLACES, PLACES, [...PLACES, ...ODD_PLACES]]);
  const whos = pick([
    ['owner', 'maya'],
    ['owner', 'owner', 'maya', 'maya', 'omar', 'clara'],
    ['owner', 'maya', 'nina', 'nina'],
  ] as const);
  const event = (): Event => {
    const who = pick(whos);
    const acts = who === 'owner' ? ACTS.owner : ACTS.agent;
    return {
      who,
      act: who === 'nina' && pick([1, 2, 3]) === 1 ? 'bring' : pick(acts.split(' ')),
      file: pick(places),
      to: pick(places),
      isNewRun: pick([true, false, false]),
    };
  };
  const end = (): Event => ({
    who: 'owner',
    act: pick(ENDS),
    file: pick(['0', '1', '2', '3']),
    to: '',
    isNewRun: false,
  });
  const inBetween = pick([false, true]);
  const any = (): Event => (inBetween && pick([1, 2, 3, 4]) === 1 ? end() : event());
  const events = Array.from({ length: pick([4, 6, 8, 10, 12, 14]) }, any);
  return { events: [...events, end()] };
}

/** Sequences that once showed a fault. "run" begins a new run. */
const KNOWN = `
  maya delete docs/in, maya write docs/in, owner restore 0
  maya delete docs/a, maya move docs/in docs/a, owner undo 0
  owner delete docs/c, omar link latest docs/c, owner restore 0
  omar delete docs/a, maya write_file docs/a, owner restore 1
  omar merge docs/a docs/c, owner restore 1, owner restore 0
  maya merge latest docs/in/d, owner undo 2, owner restore 0
  maya move docs old, maya link docs docs, owner restore 0
  omar delete docs, owner name a docs, owner restore 0
  owner date docs/a, maya folder old, owner restore 0
  maya write_file a, run maya folder b, owner undo 0, owner restore 0
  nina move docs/in/d Docs, owner move docs/in b, nina bring, owner restore 0
  nina move docs/c latest, nina bring, owner restore 0
  maya move docs/a docs/c, run maya close docs/c, owner restore 0
  maya move docs/a b, maya write docs/a, owner delete b, owner restore 0
  maya move docs/a b, owner undo 0, maya merge latest docs, owner restore 0`;

const lineOf = ({ events }: Case) =>
  events
    .map(({ who, act, file, to, isNewRun }) =>
      [isNewRun && 'run', who, act, file, HAS_TWO.includes(act) && to].filter(Boolean).join(' '),
    )
    .join(', ');

function caseOf(line: string): Case {
  const events = line.split(', ').map((text): Event => {
    const [who, act = '', file = '', to = ''] = text.replace('run ', '').trim().split(' ');
    return { who: who as Who, act, file, to, isNewRun: text.trim().startsWith('run ') };
  });
  return { events };
}

/** A file of the owner's, also after it was moved, with all texts that it has had. */
interface Document {
  newest: string;
  texts: Set<string>;
  /** How much had happened when the owner deleted it. */
  deletedAt?: number;
  /** The owner has put another file in its place. */
  isReplaced?: true;
}

const linesOf = (text: string) => text.split('\n').filter(Boolean);
const contains = (text: string, part: string) => linesOf(part).every((line) => linesOf(text).includes(line));
const shown = ({ text, mode, time }: Entry) =>
  `${linesOf(text).join('+').replace(/[-.]/g, '')} ${mode.toString(8)}${time && time < 1.1e12 ? ' old' : ''}`;

/** Something that happened in the folder. */
interface Happened {
  who: Who | 'app';
  before: Tree;
  /** The paths that were changed. */
  changed: string[];
  /** Old and new paths of what was moved or copied. */
  pairs: [string, string][];
}

/** By path, who has changed the file or what was copied from or to it. */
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

let countTried = 0;

/** Plays a case. Returns what happened, and the faults that were found. */
async function tryOut({ events }: Case, home: string) {
  const number = ++countTried;
  const story: string[] = [];
  const faults: string[] = [];
  const folder = join(home, `case ${number}`, 'work');
  let countLines = 0;
  // each line has another length, since most edits change a file's size
  const newLine = (who: string) => `${who}${++countLines}${'-'.repeat(2 ** countLines)}\n`;
  files.mkdirSync(folder, { recursive: true });
  makeFirst(folder, newLine('O'));
  const conversations = { maya: folder, omar: folder, clara: join(folder, 'docs'), nina: folder };
  const whoseIs = (who: Agent) => ({ ...talk, conversation: `${who} ${number}` });
  for (const [who, place] of Object.entries(conversations)) await choose(whoseIs(who as Agent), place);
  const read = () => readTree(folder);
  const first = read();

  const documents: Document[] = [];
  const places = new Map<string, Document>();
  const happened: Happened[] = [];
  /** The texts that agents have left, by path. */
  const leftByAgents = new Set<string>();
  /** The texts that the owner has written, copied or moved. */
  const ownersTexts = new Set<string>();
  function begin(path: string, text: string) {
    const known = places.get(path);
    if (known) known.isReplaced = true;
    places.set(path, { newest: text, texts: new Set([text]) });
    documents.push(places.get(path)!);
  }
  for (const [path, { text, mode }] of first) if (mode && text !== '/') begin(path, text);

  /** Notes what somebody has done, in a file or in all files of a folder. */
  function note({ who, act, file, to }: Event, before: Tree) {
    const [after, isOwner] = [read(), who === 'owner'];
    const changed = differences(before, after);
    const inside = [...before.keys()].filter((path) => path === file || pathBelow(`/${file}`, `/${path}`));
    const pairs = inside.map((path): [string, string] => [path, to + path.slice(file.length)]);
    const isMoved = act === 'move' || act === 'merge';
    const moved = new Map<string, Document>();
    const isFile = (path: string, tree = after) => Boolean(tree.get(path)?.mode) && !isFolder(tree.get(path));
    if (HAS_TWO.includes(act))
      for (const [from, path] of pairs) {
        const replaced = after.get(path)?.text === before.get(path)?.text ? undefined : places.get(path);
        if (isOwner && replaced) replaced.isReplaced = true;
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
      if (!isOwner && isFile(path)) leftByAgents.add(path + text);
      if (isOwner) ownersTexts.add(text);
    }
    happened.push({ who, before, changed, pairs: HAS_TWO.includes(act) && act !== 'link' ? pairs : [] });
    tell(`${who}: ${act} ${file}${HAS_TWO.includes(act) ? ` to ${to}` : ''}`, changed, after);
  }
  function tell(what: string, changed: string[], after: Tree) {
    const now = changed.map((path) => `${path}=${after.has(path) ? shown(after.get(path)!) : 'nothing'}`);
    story.push(`${what}: ${now.join(', ')}`);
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
      const all = documents.filter(({ texts, isReplaced }) => texts.has(text) && !isReplaced);
      places.delete(path);
      const here = all.find((one) => ![...places.values()].includes(one)) ?? all[0];
      if (here) places.set(path, here);
      if (here && isUndo) delete here.deletedAt;
    }
  }

  const pointsOf = async () =>
    (await list()).filter((point) => point.folder === folder || pathBelow(folder, point.folder));
  /** The folder as it was when each restore point was taken, and how much had happened then. */
  const saved = new Map<string, { tree: Tree; since: number }>();
  let countRuns = 0;
  async function work(event: Event) {
    const { who, act, isNewRun } = event;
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
    // a file manager asks before it replaces something
    const areFolders = isFolder(before.get(file)) && isFolder(before.get(to));
    if (isOwner && HAS_TWO.includes(act) && before.has(to) && !(act === 'merge' && areFolders)) return;
    const isMade = ['write', 'write_file', 'edit_file', 'folder'].includes(act);
    if (!isMade && !(act === 'unpack' ? first : before).has(file)) return;
    if (['close', 'share'].includes(act) && !before.get(file)?.mode) return; // a link has no mode of its own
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
      if (isNewRun) countRuns++;
      const isTool = act.endsWith('_file');
      const isWritable = isTextName(file) && !isFolder(before.get(file)) && before.get(file)?.mode !== 0;
      if (isTool && !(isWritable && (!parentOf(file) || isFolder(before.get(parentOf(file)))))) return;
      const kind = isTool ? 'write_file' : 'run_command';
      const { conversation } = whoseIs(who);
      const ids = { ...origin, conversation_id: conversation, run_id: `${number} ${who} ${countRuns}` };
      const stop = await beforeStep(place, ids, { kind, agent_id: 'maya', place: [place] });
      for (const { id } of await pointsOf())
        if (!saved.has(id)) saved.set(id, { tree: read(), since: happened.length });
      if (isTool) {
        const row = { type: 'action', status: 'completed', owner_id: talk.owner, ...ids, kind } as const;
        const present = act === 'edit_file' ? (before.get(file)?.text ?? '') : '';
        await log.record({
          ...row,
          ...(await writeUndoably(join(root, file), present + text, { overwrite: true })),
        });
      } else change();
      await stop?.();
    }
    if (who === 'nina')
      tell(`nina: ${act} ${file} ${to}`, differences(before, readTree(root)), readTree(root));
    else note({ ...event, file, to }, before);
    await sleep(25); // the times of files are only exact to some milliseconds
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
    for (const { id } of await pointsOf())
      if (!saved.has(id)) saved.set(id, { tree: before, since: happened.length });
    const changed = differences(before, after);
    happened.push({ who: 'nina', before, changed, pairs: [] });
    tell(`brought, failed: ${failed.join(', ')}`, changed, after);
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
    await sleep(25);
  }

  const asked = new Set<string>();
  /** Restores the files about which the owner isn't asked, and the file `ticked`, as if the owner had selected it. */
  async function restoreTo(id: string, ticked = '') {
    const before = read();
    const plan = await preview(id);
    const planned = plan.ok ? plan.files : [];
    const base = plan.ok ? pathBelow(folder, plan.folder) : '';
    for (const { rel, yours } of planned) if (yours) asked.add(join(base, rel));
    story.push(
      `plan: ${planned.map(({ rel, does, yours = '' }) => `${does} ${rel} ${yours}`.trim()).join(', ')}`,
    );
    const confirmed = planned.map((file) =>
      file.yours && join(base, file.rel) !== ticked ? { ...file, keep: true as const } : file,
    );
    const result = await restore(id, confirmed);
    const after = read();
    tell('restored', differences(before, after), after);
    if ('reason' in result) {
      story.push(`refused: ${result.reason}`);
      return undefined;
    }
    saved.set(result.undo_point ?? '', { tree: before, since: happened.length });
    // a link can't come back in the place of a folder in which the owner keeps newer work
    const isKept = (failure: string) =>
      [...asked].some((path) => path.startsWith(join(base, `${failure.split(': ')[0]}/`)));
    if (!result.failed.every(isKept)) {
      faults.push('a file could not be restored');
      story.push(`failed: ${result.failed.join(', ')}`);
    }
    noteApps(before, after);
    return { before, after };
  }
  /** Undoes a change, unless the app says why it can't. */
  const undoRow = (whose: typeof talk, id: string, force = false) =>
    undo(whose, id, { force }).catch((failure: Error) => ({ ok: false, reason: failure.message }));
  const isThere = (text: string) => [...read().values()].some((entry) => contains(entry.text, text));
  /** Whether the owner can get a text back: from "Changes", or by selecting a file before the restore. */
  async function canBeFound(text: string, id: string) {
    const count = faults.length;
    const isFound = await lookFor(text, id);
    faults.splice(count); // some files can only be restored together with others
    return isFound;
  }
  async function lookFor(text: string, id: string) {
    for (const who of ['maya', 'omar', 'clara', 'nina'] as const) {
      const whose = whoseIs(who);
      const { files: rows } = await changes(whose);
      for (const { id } of rows) {
        if (isThere(text)) return true;
        const lines = (await difference(whose, id))?.hunks.flatMap((hunk) => hunk.lines) ?? [];
        if (contains(lines.map((line) => (line.t === '+' ? '' : line.text)).join('\n'), text)) return true;
        const isUndone = rows.length < MOST_LOOKED_AT && (await undoRow(whose, id, true)).ok;
        if (isUndone) rows.push(...(await changes(whose)).files.filter((file) => file.id === id));
      }
    }
    if (isThere(text)) return true;
    for (const rel of id ? [...asked] : []) {
      await restoreTo(id, rel);
      if (isThere(text)) return true;
    }
    return false;
  }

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
      const hasFiles = (there: Tree) => [...there.keys()].some((other) => other.startsWith(`${path}/`));
      if (isFolder(now) && !wanted && hasFiles(after)) continue;
      // a folder that had files comes back only with one of them, and goes with an agent's file
      if (!now && isFolder(wanted) && (hasFiles(tree) || hasFiles(before))) continue;
      faults.push(touched.size ? "the agent's work stayed" : "the owner's file was changed");
      story.push(
        `${path} is ${now ? shown(now) : 'nothing'} instead of ${wanted ? shown(wanted) : 'nothing'}`,
      );
    }
  }

  /** What was deleted before a restore point was taken, at `since`, may be back by an agent in that point. */
  function judgeDeleted(before: Tree, after: Tree, { undone = '', since = 0 } = {}) {
    for (const [path, { text }] of after) {
      const own = documents.filter(({ texts }) => texts.has(text));
      const isNew = path !== undone && ![...before.values()].some((entry) => entry.text === text);
      if (isNew && own.length && own.every(({ deletedAt = -1 }) => deletedAt >= since)) {
        faults.push('what the owner had deleted came back');
        story.push(`${path} was deleted`);
      }
    }
  }

  /** "Changes" has to list each text that agents have written and that is there, maybe again after a restore. */
  async function judgeChanges(after: Tree) {
    const rows = await Promise.all(
      (['maya', 'omar', 'clara', 'nina'] as const).map((who) => changes(whoseIs(who))),
    );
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

  let lastPoint = '';
  for (const event of events) {
    const which = Number(event.file);
    if (event.act === 'restore') {
      const points = await pointsOf();
      const point = points[which % points.length];
      if (!point) continue;
      lastPoint = point.id;
      asked.clear();
      const isFolderThere = files.existsSync(point.folder); // otherwise all of it comes back
      const { before, after } = (await restoreTo(point.id)) ?? {};
      if (!before || !after || !isFolderThere) continue;
      if (saved.has(point.id)) judgeRestore(point, before, after);
      judgeDeleted(before, after, { since: saved.get(point.id)?.since ?? Infinity });
    } else if (event.act === 'undo') {
      const rows = (await changes(whoseIs('maya'))).files;
      const row = rows[which % rows.length];
      if (!row) continue;
      const before = read();
      const answer = await undoRow(whoseIs('maya'), row.id);
      const after = read();
      tell(`undone ${row.name} ${answer.ok}`, differences(before, after), after);
      const changed = differences(before, after);
      noteApps(before, after, true);
      if (!answer.ok) continue;
      judgeDeleted(before, after, { undone: row.name });
      for (const path of changed) {
        const isAbove = row.name.startsWith(`${path}/`) && isFolder(after.get(path) ?? before.get(path));
        const isBeside = /\(\d+\)/.test(path) && !before.has(path);
        if (path !== row.name && !isAbove && !isBeside) faults.push('the undo changed another file');
      }
    } else await work(event);
    if (ENDS.includes(event.act)) await judgeChanges(read());
    if (faults.length) return { story, faults };
  }

  const missing = documents.filter(
    ({ newest, deletedAt, isReplaced }) => deletedAt === undefined && !isReplaced && !isThere(newest),
  );
  for (const { newest } of missing)
    if (!(await canBeFound(newest, lastPoint))) {
      faults.push("the owner's newest text is lost");
      story.push(`lost: ${linesOf(newest).join('+').replaceAll('-', '')}`);
    }
  return { story, faults };
}
const parentOf = (path: string) => (dirname(path) === '.' ? '' : dirname(path));

test('work with whole folders loses nothing of the owner’s', { timeout: 1e7 }, async () => {
  const simpler = ({ events }: Case) =>
    events.flatMap((event, at) => {
      const rest = events.filter((other) => other !== event);
      const last = rest.at(-1)!;
      const others = event.isNewRun ? [{ events: events.with(at, { ...event, isNewRun: false }) }] : [];
      if (!last || !ENDS.includes(last.act)) return others;
      return [
        ...['0', '1', '2', '3'].map((file) => ({ events: [...rest.slice(0, -1), { ...last, file }] })),
        ...others,
      ];
    });
  const known = KNOWN.trim().split('\n').map(caseOf);
  expect(await failuresOf({ known, make: makeCase, tryOut, simpler, lineOf })).toBe('');
});
