/**
 * The owner and agents work in one folder at random, then the owner restores it or undoes a change. Every text names
 * who wrote it, so the test knows what has to be there afterwards. `failuresOf` tells how to try more cases.
 */
import '../../../tests/support/no-other-programs.ts';
import { copyFileSync, mkdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { fillFolder, readFolder } from '../../../tests/support/folders.ts';
import { openRestores } from '../../../tests/support/owners-restores.ts';
import { contains, openTexts, summary, type Texts } from '../../../tests/support/owners-texts.ts';
import {
  failuresOf,
  passTime,
  type Event,
  type Pick,
  type Trial,
} from '../../../tests/support/random-cases.ts';
import { agentWrites, origin, talk } from '../../../tests/support/work-place.ts';
import { beforeStep } from './before-step.ts';
import { choose } from './work-places.ts';

/** "command" and "tool" are an agent, which changes the file by a command or writes it with a tool. */
type Who = 'owner' | 'command' | 'tool';
/** "revert" writes the first text again, and "unpack" a text with an old date. */
type Act = 'write' | 'edit' | 'copy' | 'move' | 'delete' | 'revert' | 'unpack';
type Happens = Event<Who, Act>;

const NAMES = ['a', 'b', 'sub/a', 'sub/c'];
const ACTS: Record<Who, Act[]> = {
  owner: ['write', 'edit', 'edit', 'copy', 'move', 'delete', 'revert'],
  command: ['write', 'edit', 'copy', 'move', 'move', 'delete', 'revert', 'unpack'],
  tool: ['write', 'edit'],
};
const WITH_TWO = ['copy', 'move'];

function make(pick: Pick) {
  const events = Array.from({ length: pick([3, 4, 5, 6, 7]) }, (): Happens => {
    const who = pick(['owner', 'owner', 'command', 'command', 'tool'] as const);
    const how = pick(['run', '', ''] as const);
    return { how, who, act: pick(ACTS[who]), file: pick(NAMES), to: pick(NAMES) };
  });
  return { events };
}

/** Sequences that once showed a fault. */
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
  command write b, owner delete a, command write a, command delete a: restore 0
  command move sub/c a, owner delete a, command write a: restore 0
  command move sub/c a, owner delete a, tool write a: restore 0`;

/** Plays a case and notes the faults that it shows. */
async function tryOut(trial: Trial<Happens>) {
  const { events, number, folder, story, faults } = trial;
  const whose = { ...talk, conversation: `talk ${number}` };
  const at = (name: string) => join(folder, name);
  const read = () => readFolder(folder) as Texts;
  const tell = (what: string) => story.push(`${what}: ${summary(read())}`);
  const { documents, places, lastChangedBy, leftByAgents, newLine, begin, judge, judgeDeleted } =
    openTexts(trial);
  const owner = openRestores<Texts>(trial, { tell });
  const original: Texts = { a: newLine('O'), 'sub/c': newLine('O') };
  fillFolder(folder, original);
  await choose(whose, folder);
  for (const [name, text] of Object.entries(original)) {
    utimesSync(at(name), 1e9, 1e9);
    begin(name, text);
  }

  async function work({ who, act, file, to }: Happens, write: (path: string, text: string) => unknown) {
    const [before, isOwner] = [read(), who === 'owner'];
    const hasTwo = WITH_TWO.includes(act);
    if (!(file in before) && !['write', 'revert', 'unpack'].includes(act)) return;
    if (hasTwo && (file === to || (isOwner && to in before))) return;
    const document = places.get(file);
    const changed = hasTwo ? to : file;
    mkdirSync(dirname(at(changed)), { recursive: true });
    if (act === 'delete') {
      rmSync(at(file));
      places.delete(file);
      if (isOwner && document) document.deletedAt = story.length;
    } else if (act === 'move') {
      renameSync(at(file), at(to));
      places.delete(file);
      places.delete(to);
      if (document) places.set(to, document);
    } else if (act === 'copy') {
      copyFileSync(at(file), at(to));
      if (isOwner) begin(to, before[file]!);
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
      else if (isOwner) begin(file, text);
      document?.texts.add(text);
    }
    lastChangedBy.set(changed, isOwner ? 'owner' : 'agent');
    if (!isOwner) leftByAgents.add(changed + read()[changed]);
    tell(`${who}: ${act} ${file}${hasTwo ? ` to ${to}` : ''}`);
  }

  let countRuns = 0;
  for (const event of events) {
    if (event.who === 'owner') await work(event, writeFileSync);
    else {
      if (event.how === 'run') countRuns++;
      const kind = event.who === 'tool' ? 'write_file' : 'run_command';
      const run = { ...origin, conversation_id: whose.conversation, run_id: `${number} ${countRuns}` };
      const stop = await beforeStep(folder, run, { kind, agent_id: 'maya', place: [folder] });
      await owner.noteNew(read());
      await work(event, (path, text) =>
        event.who === 'command' ? writeFileSync(path, text) : agentWrites(path, text, run),
      );
      await stop?.();
    }
    await passTime();
  }

  const before = read();
  const ended = await owner.finish({ whose, read });
  if (!ended || ended.isBack) return;
  const { undone, point } = ended;
  const after = read();
  const saved = owner.saved.get(point?.id ?? '') ?? {};
  judge({ before, after, undone, saved, isAsked: owner.isAsked });
  judgeDeleted({ before, after, undone });
  const isThere = (text: string) => Object.values(read()).some((present) => contains(present, text));
  const missing = documents.filter(({ newest, deletedAt }) => deletedAt === undefined && !isThere(newest));
  for (const { newest } of missing) {
    const isFound = (shown: string) => contains(shown, newest) || isThere(newest);
    if (!(await owner.canBeFound({ talks: [whose], isFound, restores: owner.restoresOfAsked(point?.id) })))
      faults.push("the owner's newest text is lost");
  }
}

test('a restore or an undo after random work loses nothing of the owner’s', { timeout: 1e7 }, async () => {
  const ends = ['restore', 'restore and back', 'undo'] as const;
  expect(await failuresOf({ known: KNOWN, make, ends, withTwo: WITH_TWO, tryOut })).toBe('');
});
