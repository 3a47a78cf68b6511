/**
 * Tries random cases, in which an owner and agents work in one folder, and shortens those that fail. Set RANDOM_WORK to
 * "1000" to try that many, or to "5000 1000" to begin with case 5000.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { makePlace } from './work-place.ts';

const FEW = 16;
const AT_ONCE = 8;

export type Pick = <Item>(all: readonly Item[]) => Item;

export interface Event<Who = string, Act = string> {
  /** "run" begins a new run of the agent. "also" happens while the agent's command of the previous event still runs. */
  how: 'run' | 'also' | '';
  who: Who;
  act: Act;
  file: string;
  /** The second file name, for acts that need two, such as moving a file. */
  to: string;
}

export interface Case<Happens = Event> {
  /** Where the case happens, such as "top", if a test has cases in different kinds of folders. */
  place?: string;
  events: Happens[];
  /** What the owner does in the end. */
  end: 'restore' | 'restore and back' | 'undo';
  /** The index of the restore point to restore, or of the change to undo. */
  which: number;
}
const NUMBERS = [0, 1, 2, 3];

/** A case while it is played, with a number and a folder of its own. */
export interface Trial<Happens = Event> extends Case<Happens> {
  number: number;
  /** An empty folder. The case may also use the folder around it. */
  folder: string;
  /** What happened, step by step. */
  story: string[];
  faults: string[];
}

interface RandomWork<Happens extends Event> {
  /** Cases that once showed a fault, each in a line as a failure shows it. They are tried each time. */
  known: string;
  make(pick: Pick): Omit<Case<Happens>, 'end' | 'which'>;
  /** The possible ends of a case. An end that is listed several times is chosen more often. */
  ends: readonly Case['end'][];
  /** The acts that need two file names. */
  withTwo?: readonly string[];
  /** Plays a case and notes the faults that it shows. */
  tryOut(trial: Trial<Happens>): Promise<unknown>;
  /** How many cases are played at the same time. */
  atOnce?: number;
  /** How many random cases are tried each time. */
  few?: number;
}

/** Returns a text with each failing case, as short as possible; empty if all went well. */
export async function failuresOf<Happens extends Event>(work: RandomWork<Happens>): Promise<string> {
  const numbers = (process.env['RANDOM_WORK'] ?? '').split(' ').filter(Boolean).map(Number);
  const [count = work.few ?? FEW, first = 1] = numbers.reverse();
  const random = Array.from({ length: count }, (_, index) => {
    const pick = pickerFor(first + index);
    return { ...work.make(pick), end: pick(work.ends), which: pick(NUMBERS) };
  });
  const cases = [
    ...work.known
      .trim()
      .split('\n')
      .map(caseOf<Happens>),
    ...random,
  ];
  const failures: string[] = [];
  while (cases.length) {
    const home = (await makePlace()).computer.at('');
    const some = cases.splice(0, work.atOnce ?? AT_ONCE);
    const tried = await Promise.all(some.map((one) => play(work, one, home)));
    for (const [index, { faults }] of tried.entries()) {
      if (!faults[0]) continue;
      const failing = await shortest(work, some[index]!, faults[0], home);
      const { story } = await play(work, failing, home);
      failures.push([`${faults[0]}: ${lineOf(failing, work.withTwo)}`, ...story].join('\n  '));
    }
  }
  return failures.join('\n');
}

/** Returns a function that picks random entries. With the same seed it always makes the same choices. */
function pickerFor(seed: number): Pick {
  let state = seed * 2654435761;
  return (all) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return all[((mixed ^ (mixed >>> 14)) >>> 0) % all.length]!;
  };
}

let countTried = 0;

async function play<Happens extends Event>(work: RandomWork<Happens>, one: Case<Happens>, home: string) {
  const number = ++countTried;
  const folder = join(home, `case ${number}`, 'work');
  const trial: Trial<Happens> = { ...one, number, folder, story: [], faults: [] };
  mkdirSync(folder, { recursive: true });
  await work.tryOut(trial);
  return trial;
}

/** Lets some time pass between two events: the times of files are only exact to some milliseconds. */
export const passTime = () => sleep(25);

/** An event as a few words, such as "run maya move a docs". */
export const wordsOf = ({ how, who, act, file, to }: Event, withTwo: readonly string[] = []) =>
  [how, who, act, file, withTwo.includes(act) && to].filter(Boolean).join(' ');

function lineOf({ place, events, end, which }: Case, withTwo?: readonly string[]): string {
  const work = events.map((event) => wordsOf(event, withTwo)).join(', ');
  return [place, work, `${end} ${which}`].filter(Boolean).join(': ');
}

function caseOf<Happens extends Event>(line: string): Case<Happens> {
  const [, place, work, end, which] =
    /^(?:([^:]+): )?([^:]+): (restore|restore and back|undo) (\d)$/.exec(line.trim()) ?? [];
  if (!work) throw new Error(`A case ends with a restore or an undo, such as ": restore 0": ${line}`);
  const events = work.split(', ').map((words) => {
    const [, how = '', who, act, file, to] = /^(?:(run|also) )?(\S+) (\S+) ?(\S*) ?(\S*)$/.exec(words) ?? [];
    return { how, who, act, file, to } as Happens;
  });
  return { ...(place && { place }), events, end: end as Case['end'], which: Number(which) };
}

async function shortest<Happens extends Event>(
  work: RandomWork<Happens>,
  failing: Case<Happens>,
  fault: string,
  home: string,
): Promise<Case<Happens>> {
  for (const one of simpler(failing)) {
    const { faults } = await play(work, one, home);
    if (faults.includes(fault)) return shortest(work, one, fault, home);
  }
  return failing;
}

/** Simpler cases that may show the same fault. */
function simpler<Happens extends Event>(failing: Case<Happens>): Case<Happens>[] {
  return failing.events.flatMap((event, at) => {
    const { how, act, file } = event;
    const events = failing.events.toSpliced(at, 1);
    // without this event, the restore point or change may have another index, so try all of them
    const cases = NUMBERS.map((which) => ({ ...failing, events, which }));
    if (how) cases.push({ ...failing, events: failing.events.with(at, { ...event, how: '' }) });
    // this event is a restore or an undo itself: the fault may already show if the case ends with it
    if ((act === 'restore' || act === 'undo') && /^\d$/.test(file))
      cases.unshift({ ...failing, events: events.slice(0, at), end: act, which: Number(file) });
    return cases;
  });
}
