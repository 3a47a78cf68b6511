/** Which lines of a file a query finds, without letting a query hold the app up. */
import { setTimeout as pause } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { errorCode } from '../../foundation/file-errors.ts';

const LONGEST_QUERY = 400;
const LONGEST_TESTED_LINE = 2000;
/** How long a pattern may hold the thread before everybody else has a turn. */
const TURN_MS = 40;
/** Long enough for a window's question to arrive and its answer to leave. */
const OTHERS_TURN_MS = 15;
/** More than one, because on a busy computer a whole turn can pass without any work done. */
const TURNS_FOR_ONE_LINE = 5;

/** The indexes of the lines that match, in order, turn by turn: between two turns the caller can stop. */
export type LineSearch = (lines: readonly string[]) => AsyncGenerator<number[]>;

export function lineSearch(query: string, isPattern: boolean): LineSearch {
  if (!query) throw new Error('query is required');
  if (query.length > LONGEST_QUERY) throw new Error('query is too long');
  return isPattern ? patternSearch(compile(query)) : wordsSearch(query.toLowerCase());
}

function wordsSearch(words: string): LineSearch {
  return async function* (lines) {
    const found = [];
    for (const [index, line] of lines.entries()) if (line.toLowerCase().includes(words)) found.push(index);
    yield found;
  };
}

/** A long file takes as many turns as it needs; only a pattern that gets stuck on one line fails. */
function patternSearch(pattern: RegExp): LineSearch {
  const takeTurn = makeTurnTaker();
  const fits = (line = '') => pattern.test(line.slice(0, LONGEST_TESTED_LINE));

  return async function* (lines) {
    let next = 0;
    let turnsWithoutProgress = 0;
    while (next < lines.length) {
      const first = next;
      const found: number[] = [];
      const isDone = takeTurn(() => {
        for (; next < lines.length; next++) if (fits(lines[next])) found.push(next);
      });
      turnsWithoutProgress = next === first ? turnsWithoutProgress + 1 : 0;
      if (turnsWithoutProgress === TURNS_FOR_ONE_LINE) {
        throw new Error('this pattern takes too long to test. Use a simpler one, or search for plain words.');
      }
      yield found.filter((index) => index < next); // the line at which it was broken off comes again
      if (!isDone) await pause(OTHERS_TURN_MS);
    }
  };
}

function compile(query: string): RegExp {
  try {
    return new RegExp(query, 'i');
  } catch (failure) {
    throw new Error(`query is not a valid pattern: ${(failure as Error).message}`, { cause: failure });
  }
}

/** Only the time limit of a script can break off a regular expression. False when the work was broken off. */
function makeTurnTaker() {
  const script = new Script('work()');
  const context = createContext();
  return (work: () => void): boolean => {
    try {
      script.runInContext(Object.assign(context, { work }), { timeout: TURN_MS });
      return true;
    } catch (failure) {
      if (errorCode(failure) !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw failure;
      return false;
    }
  };
}
