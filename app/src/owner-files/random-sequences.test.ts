/**
 * The owner and agents work in one folder at random, then the owner restores it or undoes a change. Every text names who
 * wrote it, so the test knows what has to be there afterwards. `failuresOf` tells how to try more cases.
 */
import '../../../tests/support/no-other-programs.ts';
import { copyFileSync, mkdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { failuresOf, type Pick } from '../../../tests/support/random-cases.ts';
import { origin, talk } from '../../../tests/support/work-place.ts';
import * as log from './activity-log.ts';
import { beforeStep } from './before-step.ts';
import { changes, difference, undo } from './conversation-changes.ts';
import { list, preview, restore } from './restore-points.ts';
import { writeUndoably } from './undoable-write.ts';
import { choose } from './work-places.ts';

type Files = Record<string, string>;
interface Event {
  /** "command" and "tool" are an agent, which changes the file by a command or writes it with a tool. */
  who: 'owner' | 'command' | 'tool';
  /** "revert" writes the first text again, and "unpack" a text with an old date. */
  act: 'write' | 'edit' | 'copy' | 'move' | 'delete' | 'revert' | 'unpack';
  file: string;
  to: string;
  isNewRun: boolean;
}
interface Case {
  events: Event[];
  end: 'restore' | 'restore and back' | 'undo';
  /** The index of the restore point to restore, or of the change to undo. */
  which: number;
}

/** How many rows of “Changes” are looked at, with those that show only after an undo. */
const MOST_LOOKED_AT = 12;
const NAMES = ['a', 'b', 'sub/a', 'sub/c'];
const ACTS: Record<Event['who'], Event['act'][]> = {
  owner: ['write', 'edit', 'edit', 'copy', 'move', 'delete', 'revert'],
  command: ['write', 'edit', 'copy', 'move', 'move', 'delete', 'revert', 'unpack'],
  tool: ['write', 'edit'],
};

function makeCase(pick: Pick): Case {
  const events = Array.from({ length: pick([3, 4, 5, 6, 7]) }, (): Event => {
    const who = pick(['owner', 'owner', 'command', 'command', 'tool'] as const);
    const isNewRun = pick([true, false, false]);
    return { who, act: pick(ACTS[who]), file: pick(NAMES), to: pick(NAMES), isNewRun };
  });
  return { events, end: pick(['restore', 'restore and back', 'undo']), which: pick([0, 1, 2, 3]) };
}

/** Sequences that once showed a fault. "run" begins a new run; the number is `which` of the `Case`. */
const KNOWN = `
  tool edit a, owner edit a, run tool write a: restore 1
  tool write b, owner edit b, tool write b: restore 0
  command move a sub/a, owner write sub/a, tool write sub/a: undo 0
  command copy sub/c a, owner edit a, command delete a, tool edit sub/c: undo 1
  command delete a, owner write a, command delete a: undo 0
  command move a b, owner write a, command edit a: undo 1
  command move a sub/c, owner delete sub/c: restore 0
  tool write b, command unpack b: restore 0
  command write a, owner move sub/c b, command unpack b: restore 1
  command write b, owner delete a, command write a, command delete a: restore 0`;

/** A case as a line of `KNOWN`. */
function lineOf({ events, end, which }: Case): string {
  const work = events.map(({ who, act, file, to, isNewRun }) =>
    [isNewRun && 'run', who, act, file, (act === 'copy' || act === 'move') && to].filter(Boolean).join(' '),
  );
  return `${work.join(', ')}: ${end} ${which}`;
}

function knownCases(): Case[] {
  return KNOWN.trim()
    .split('\n')
    .map((line) => {
      const [work = '', finish = ''] = line.split(': ');
      const events = work.split(', ').map((text) => {
        const [who, act, file, to = file] = text.replace('run ', '').trim().split(' ');
        return { who, act, file, to, isNewRun: text.startsWith('run ') } as Event;
      });
      const [, end, which] = /^(.+) (\d)$/.exec(finish) ?? [];
      return { events, end: end as Case['end'], which: Number(which) };
    });
}

/** A file of the owner's, also after it was moved, with all texts that it has had. */
interface Document {
  newest: string;
  texts: Set<string>;
  isDeleted?: true;
}

const linesOf = (text: string) => text.split('\n').filter(Boolean);
const contains = (text: string, part: string) => linesOf(part).every((line) => linesOf(text).includes(line));
/** "a=O1+A3": the file "a" has a line that the owner wrote first, and one that an agent wrote third. */
const summary = (files: Files) =>
  Object.entries(files)
    .map(([name, text]) => `${name}=${linesOf(text).join('+').replaceAll('-', '')}`)
    .join(' ');

let countTried = 0;

/** Plays a case. Returns what happened, and the faults that were found. */
async function tryOut({ events, end, which }: Case, home: string) {
  const whose = { ...talk, conversation: `talk ${++countTried}` };
  const story: string[] = [];
  const faults: string[] = [];
  let countLines = 0;
  // each line has another length, since most edits change a file's size
  const newLine = (who: string) => `${who}${++countLines}${'-'.repeat(2 ** countLines)}\n`;
  const original: Files = { a: newLine('O'), 'sub/c': newLine('O') };
  const folder = fillFolder(join(home, `work ${countTried}`), original);
  const at = (name: string) => join(folder, name);
  const read = () => readFolder(folder) as Files;
  await choose(whose, folder);

  const documents: Document[] = [];
  const places = new Map<string, Document>();
  const lastChangedBy = new Map<string, 'owner' | 'agent'>();
  const leftByAgents = new Set<string>();
  function begin(name: string) {
    const text = read()[name]!;
    places.set(name, { newest: text, texts: new Set([text]) });
    documents.push(places.get(name)!);
  }
  for (const name of Object.keys(original)) {
    utimesSync(at(name), 1e9, 1e9);
    begin(name);
  }

  async function work({ who, act, file, to }: Event, write: (path: string, text: string) => unknown) {
    const [before, isOwner] = [read(), who === 'owner'];
    const hasTwo = act === 'copy' || act === 'move';
    if (!(file in before) && !['write', 'revert', 'unpack'].includes(act)) return;
    if (hasTwo && (file === to || (isOwner && to in before))) return;
    const document = places.get(file);
    const changed = hasTwo ? to : file;
    mkdirSync(dirname(at(changed)), { recursive: true });
    if (act === 'delete') {
      rmSync(at(file));
      places.delete(file);
      if (isOwner && document) document.isDeleted = true;
    } else if (act === 'move') {
      renameSync(at(file), at(to));
      places.delete(file);
      places.delete(to);
      if (document) places.set(to, document);
    } else if (act === 'copy') {
      copyFileSync(at(file), at(to));
      if (isOwner) begin(to);
    } else {
      const line = newLine(isOwner ? 'O' : 'A');
      const text = {
        write: line,
        edit: before[file] + line,
        revert: original[file] ?? line,
        unpack: 'A\n',
      }[act];
      await write(at(file), text);
      if (act === 'unpack') utimesSync(at(file), 1.1e9, 1.1e9);
      if (isOwner && document) document.newest = text;
      else if (isOwner) begin(file);
      document?.texts.add(text);
    }
    lastChangedBy.set(changed, isOwner ? 'owner' : 'agent');
    if (!isOwner) leftByAgents.add(changed + read()[changed]);
    story.push(`${who}: ${act} ${file}${hasTwo ? ` to ${to}` : ''}: ${summary(read())}`);
  }

  const pointsOf = async () => (await list()).filter((point) => point.folder === folder);
  /** The files as each restore point has them. */
  const saved = new Map<string, Files>();
  let countRuns = 0;
  for (const event of events) {
    if (event.who === 'owner') await work(event, writeFileSync);
    else {
      if (event.isNewRun) countRuns++;
      const kind = event.who === 'tool' ? 'write_file' : 'run_command';
      const run = { ...origin, conversation_id: whose.conversation, run_id: `${countTried} ${countRuns}` };
      const stop = await beforeStep(folder, run, { kind, agent_id: 'maya', place: [folder] });
      for (const { id } of await pointsOf()) if (!saved.has(id)) saved.set(id, read());
      const row = { type: 'action', status: 'completed', owner_id: talk.owner, ...run, kind } as const;
      await work(event, async (path, text) => {
        if (event.who === 'command') writeFileSync(path, text);
        else await log.record({ ...row, ...(await writeUndoably(path, text, { overwrite: true })) });
      });
      await stop?.();
    }
    await sleep(25); // the times of files are only exact to some milliseconds
  }

  const before = read();
  const asked = new Set<string>();
  /** Restores the files about which the owner isn't asked, and the file `ticked`, as if the owner had selected it. */
  async function restoreTo(id: string, ticked = '') {
    const plan = await preview(id);
    const files = plan.ok ? plan.files : [];
    for (const { rel, yours } of files) if (yours) asked.add(rel);
    story.push(
      `plan: ${files.map(({ rel, does, yours = '' }) => `${does} ${rel} ${yours}`.trim()).join(', ')}`,
    );
    const confirmed = files.map((file) =>
      file.yours && file.rel !== ticked ? { ...file, keep: true as const } : file,
    );
    const result = await restore(id, confirmed);
    story.push(`restored: ${summary(read())}`);
    return 'undo_point' in result && result.ok ? result.undo_point : undefined;
  }
  const isThere = (text: string) => Object.values(read()).some((present) => contains(present, text));
  /**
   * Whether the owner can get a text back: from "Changes", or by selecting a file before the restore. A file that the
   * owner and agents changed in turns goes back step by step.
   */
  async function canBeFound(text: string, id: string) {
    const { files } = await changes(whose);
    for (const { id } of files) {
      if (isThere(text)) return true;
      const lines = (await difference(whose, id))?.hunks.flatMap((hunk) => hunk.lines) ?? [];
      if (contains(lines.map((line) => (line.t === '+' ? '' : line.text)).join('\n'), text)) return true;
      const isUndone = files.length < MOST_LOOKED_AT && (await undo(whose, id, { force: true })).ok;
      if (isUndone) files.push(...(await changes(whose)).files.filter((file) => file.id === id));
    }
    if (isThere(text)) return true;
    for (const rel of id ? [...asked] : []) {
      await restoreTo(id, rel);
      if (isThere(text)) return true;
    }
    return false;
  }

  const points = await pointsOf();
  const rows = (await changes(whose)).files;
  const [point, row] = [points[which % points.length], rows[which % rows.length]];
  let undone = '';
  if (end === 'undo') {
    if (!row || !(await undo(whose, row.id)).ok) return { story, faults };
    undone = row.name;
    story.push(`undone ${undone}: ${summary(read())}`);
  } else {
    if (!point) return { story, faults };
    const undoPoint = await restoreTo(point.id);
    if (!undoPoint) faults.push('the restore failed');
    else if (end === 'restore and back') {
      asked.clear();
      await restoreTo(undoPoint);
      const now = read();
      for (const name of Object.keys({ ...before, ...now }))
        if (now[name] !== before[name] && !asked.has(name)) faults.push('the undone restore changed a file');
      return { story, faults };
    }
  }

  const after = read();
  for (const [name, text] of Object.entries(before)) {
    const isOwners = lastChangedBy.get(name) !== 'agent' && !leftByAgents.has(name + text);
    if (after[name] !== text && (undone ? name !== undone : isOwners && text.includes('O')))
      faults.push("the owner's file was changed");
    const was = undone ? text : saved.get(point!.id)?.[name];
    if (after[name] === text && was !== text && lastChangedBy.get(name) === 'agent' && !asked.has(name))
      faults.push("the agent's work stayed");
  }
  for (const [name, text] of Object.entries(after)) {
    const own = documents.filter(({ texts }) => texts.has(text));
    const isNew = name !== undone && !Object.values(before).includes(text);
    if (isNew && own.length && own.every(({ isDeleted }) => isDeleted))
      faults.push('what the owner had deleted came back');
  }
  const missing = documents.filter(({ newest, isDeleted }) => !isDeleted && !isThere(newest));
  for (const { newest } of missing)
    if (!(await canBeFound(newest, undone ? '' : point!.id))) faults.push("the owner's newest text is lost");
  return { story, faults };
}

test('a restore or an undo after random work loses nothing of the owner’s', { timeout: 1e7 }, async () => {
  const simpler = (failing: Case) =>
    failing.events.flatMap((event) => {
      const events = failing.events.filter((other) => other !== event);
      return [0, 1, 2, 3].map((which) => ({ ...failing, events, which }));
    });
  expect(await failuresOf({ known: knownCases(), make: makeCase, tryOut, simpler, lineOf })).toBe('');
});
