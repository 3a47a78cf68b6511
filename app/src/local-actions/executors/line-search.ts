/** Finds the lines of a text that match a query, without a slow query blocking the app. */
import { setTimeout as pause } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { errorCode } from '../../foundation/file-errors.ts';
import { LONGEST_STRETCH_MS } from './folder-walk.ts';

const LONGEST_QUERY = 400;
const LONGEST_TESTED_LINE = 2000;
/** How long a pattern may block the thread at a time. */
const TURN_MS = 40;
/** How long the search then pauses before it blocks the thread again; enough for a window's request and its answer. */
const OTHERS_TURN_MS = 15;
/** A search fails if one line takes this many turns. On a busy computer, a single turn may pass without any work. */
const TURNS_FOR_ONE_LINE = 5;
const LINES_BETWEEN_LOOKS_AT_THE_CLOCK = 32;

interface Hit<Piece> {
  piece: Piece;
  /** The line's number within `piece`, which is a whole file or a part of one. */
  index: number;
  line: string;
}

/** Yields the matching lines in order and in groups. The caller can stop between two groups. */
type LineSearch = <Piece extends { text: string }>(pieces: Piece[]) => AsyncGenerator<Hit<Piece>[]>;

export function lineSearch(query: string, isPattern: boolean): LineSearch {
  if (!query) throw new Error('query is required');
  if (query.length > LONGEST_QUERY) throw new Error('query is too long');
  return isPattern ? patternSearch(compile(query), textTest(query)) : wordsSearch(query.toLowerCase());
}

/**
 * Returns a quick test that saves decoding most files: false if a file's bytes can't contain the query. Always true for
 * patterns and for queries that aren't plain ASCII. The Kelvin sign and the dotted capital I are the only other letters
 * that become ASCII in lower case.
 */
export function bytesTest(query: string, isPattern: boolean): (bytes: Buffer) => boolean {
  if (isPattern || /[^ -~]/.test(query)) return () => true;
  const words = new RegExp(query.replace(/\W/g, '\\$&'), 'i');
  const lookAlikes = [/k/i.test(query) && '\u212a', /i/i.test(query) && '\u0130'].filter(
    (letter) => letter !== false,
  );
  return (bytes) =>
    words.test(bytes.toString('latin1')) || lookAlikes.some((letter) => bytes.includes(letter));
}

function wordsSearch(words: string): LineSearch {
  const holdsWords = (text: string) => text.toLowerCase().includes(words);
  return async function* (pieces) {
    const hits = [];
    for (const piece of pieces) {
      if (!holdsWords(piece.text)) continue;
      for (const [index, line] of linesOf(piece.text).entries())
        if (holdsWords(line)) hits.push({ piece, index, line });
    }
    yield hits;
  };
}

/**
 * Tests line by line, because "^", "$" and lookarounds mean something else in a whole text. Works in turns of at most
 * `TURN_MS`, as many as needed. Fails only if the pattern gets stuck on one line.
 */
function patternSearch(pattern: RegExp, mayFitText: RegExp | undefined): LineSearch {
  const takeTurn = makeTurnTaker();
  const fits = (line = '') => pattern.test(line.slice(0, LONGEST_TESTED_LINE));

  /** Leaves out texts in which no line can fit. Those that aren't tested within a turn stay. */
  function candidatesAmong<Piece extends { text: string }>(pieces: Piece[]): Piece[] {
    const unfit = new Set<Piece>();
    takeTurn(() => {
      const until = performance.now() + LONGEST_STRETCH_MS;
      for (const piece of mayFitText ? pieces : []) {
        if (performance.now() > until) return;
        if (!mayFitText!.test(piece.text)) unfit.add(piece);
      }
    });
    return pieces.filter((piece) => !unfit.has(piece));
  }

  return async function* (all) {
    const pieces = candidatesAmong(all);
    yield []; // so that the caller can pause
    const linesOfEach = pieces.map(({ text }) => linesOf(text));
    const lines = ([] as string[]).concat(...linesOfEach);
    let count = 0;
    const starts = pieces.map((piece, at) => {
      const start = count;
      count += linesOfEach[at]!.length;
      return { piece, start };
    });
    const hitAt = (at: number) => {
      const { piece, start } = starts.findLast((candidate) => candidate.start <= at)!;
      return { piece, index: at - start, line: lines[at]! };
    };

    let next = 0;
    let turnsWithoutProgress = 0;
    while (next < lines.length) {
      const first = next;
      const found: number[] = [];
      const endedByItself = takeTurn(() => {
        const until = performance.now() + LONGEST_STRETCH_MS;
        while (next < lines.length) {
          if (fits(lines[next])) found.push(next);
          if (++next % LINES_BETWEEN_LOOKS_AT_THE_CLOCK === 0 && performance.now() > until) return;
        }
      });
      turnsWithoutProgress = next === first ? turnsWithoutProgress + 1 : 0;
      if (turnsWithoutProgress === TURNS_FOR_ONE_LINE) {
        throw new Error('this pattern takes too long to test. Use a simpler one, or search for plain words.');
      }
      yield found.filter((at) => at < next).map(hitAt); // the line at which the turn was cut off is tested again
      if (!endedByItself) await pause(OTHERS_TURN_MS);
    }
  };
}

const linesOf = (text: string) => text.split(text.includes('\r') ? /\r?\n/ : '\n');

function compile(query: string): RegExp {
  try {
    return new RegExp(query, 'i');
  } catch (failure) {
    throw new Error(`query is not a valid pattern: ${(failure as Error).message}`, { cause: failure });
  }
}

/**
 * A quick test that saves splitting most texts into lines: a text that it doesn't fit has no fitting line. Undefined
 * for patterns that exclude something, since they may exclude what is on the next line.
 */
const textTest = (query: string) => (/\(\?<?!/.test(query) ? undefined : new RegExp(query, 'im'));

/** The context in which all pattern searches run. Made only once, since that takes as long as reading 100 files. */
let context: { work?: () => void } | undefined;

/**
 * Returns a function that runs `work` for at most `TURN_MS`, and returns false if `work` didn't finish. Uses a script's
 * timeout, since nothing else can interrupt a regular expression.
 */
function makeTurnTaker() {
  const script = new Script('work()');
  const place = (context ??= createContext({}));
  return (work: () => void): boolean => {
    try {
      place.work = work;
      script.runInContext(place, { timeout: TURN_MS });
      return true;
    } catch (failure) {
      if (errorCode(failure) !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw failure;
      return false;
    } finally {
      delete place.work; // so that the searched lines don't stay in memory
    }
  };
}
