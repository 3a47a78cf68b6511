/** Finds the lines that contain a text or match a pattern, in all files below a folder. */
import { stat } from 'node:fs/promises';
import { asCount, textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import type { KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { requiredPath } from './file-targets.ts';
import {
  approvedWalk,
  fileNamePattern,
  filesAmong,
  makePace,
  NOT_LOOKED_INTO_FOR_NAMES,
  type Step,
  stepsBelow,
  type Walk,
} from './folder-walk.ts';
import { bytesTest, lineSearch } from './line-search.ts';
import { PIECE_BYTES, piecesOf, readSearched, type Searched } from './searched-file.ts';

const MAX_FILES = 20_000;
const MAX_MS = 8000;
/**
 * How much text is searched at once for a pattern. It is more than for words, since Node starts a thread each time,
 * which ends the search if it takes too long.
 */
const PATTERN_GROUP = 4 * PIECE_BYTES;
const NO_FOLDER = 'root must be a folder';

const NOT_SEARCHED_FOR_TEXT = new Set([...NOT_LOOKED_INTO_FOR_NAMES, 'dist', 'build', '.next']);

type Counts = Record<'files_read' | 'policy' | 'large' | 'unreadable' | 'excluded', number>;

interface Piece {
  path: string;
  text: string;
  firstLine: number;
  /** How many files were read or skipped up to this one. Files read ahead aren't counted if the search ends here. */
  counts: Counts;
}

export const searchText: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.root, NO_FOLDER) }),
  subject: ({ action, request }) => `${request.path}\n${textOrJson(action.payload.query)}`,
  execute: async (allowed) => searchInFiles(approvedWalk(allowed), allowed.action.payload),
};

export async function searchInFiles(
  walk: Walk,
  payload: OutboxAction['payload'],
  { maxFiles = MAX_FILES, maxMs = MAX_MS } = {},
) {
  if (!(await stat(walk.place)).isDirectory()) throw new Error(NO_FOLDER);
  const search = lineSearch(textOrJson(payload.query), payload.regex === true);
  const mayHoldHit = bytesTest(textOrJson(payload.query), payload.regex === true);
  const fitsName = fileNamePattern(textOrJson(payload.name_glob));
  const groupLength = payload.regex === true ? PATTERN_GROUP : PIECE_BYTES;
  const limit = asCount(payload.max_results, { usual: 80, most: 300 });
  const deadline = performance.now() + maxMs;

  const matches: { path: string; line: number; text: string }[] = [];
  const pace = makePace(walk.signal);
  let counts: Counts = { files_read: 0, policy: 0, large: 0, unreadable: 0, excluded: 0 };

  /** Returns why the search ended early; undefined if the search is complete. */
  async function collect() {
    for await (const steps of stepsBelow(walk, NOT_SEARCHED_FOR_TEXT)) {
      if (performance.now() > deadline) return 'took_too_long';
      for await (const pieces of piecesAmong(steps)) {
        const stop = await collectFrom(pieces);
        if (stop) return stop;
      }
      if (counts.files_read > maxFiles) return 'too_many_files';
    }
    return counts.policy || counts.large || counts.unreadable ? 'skipped_files' : undefined;
  }

  /** Groups small files and splits long ones, so that each group takes about the same time. */
  async function* piecesAmong(steps: Step[]): AsyncGenerator<Piece[]> {
    const files = filesAmong(steps, fitsName);
    const readAhead = new Map(files.map((place) => [place, 'policy' as Searched | 'policy']));
    const open = [...walk.openFiles(files)];
    const reads = await readSearched(open, PIECE_BYTES);
    for (const [at, place] of open.entries()) readAhead.set(place, reads[at]!);

    let pieces: Piece[] = [];
    let length = 0;
    for (const step of steps) {
      if (typeof step === 'string') {
        counts[step]++;
        continue;
      }
      let read = readAhead.get(step.place);
      if (!read) continue;
      if (read === 'large') {
        yield pieces.splice(0);
        read = walk.openFiles([step.place]).size ? (await readSearched([step.place]))[0]! : 'policy';
      }
      if (read !== 'policy' && ++counts.files_read > maxFiles) break;
      if (typeof read === 'string') {
        counts[read]++;
        continue;
      }
      if (read.length <= PIECE_BYTES && !mayHoldHit(read)) continue;
      for (const { text, firstLine } of piecesOf(read)) {
        pieces.push({ path: step.path, text, firstLine, counts: { ...counts } });
        length += text.length;
        if (length < groupLength) continue;
        yield pieces;
        [pieces, length] = [[], 0];
      }
    }
    yield pieces;
  }

  async function collectFrom(pieces: Piece[]) {
    for await (const hits of search(pieces)) {
      for (const { piece, index, line } of hits) {
        if (matches.length === limit) {
          counts = piece.counts;
          return 'max_results';
        }
        matches.push({ path: piece.path, line: piece.firstLine + index, text: cut(line.trim(), 300) });
      }
      await pace();
      if (performance.now() > deadline) return 'took_too_long';
    }
    return performance.now() > deadline ? 'took_too_long' : undefined;
  }

  const stopped_by = await collect();
  const { files_read, ...skipped } = counts;
  const note = 'Not every file was looked at, so words missing from this list may still be there.';
  const not_searched = 'built and downloaded folders (node_modules, dist, .git and the like)';
  return {
    root: walk.root,
    matches,
    count: matches.length,
    files_read,
    complete: !stopped_by,
    ...(stopped_by && { stopped_by, skipped, note }),
    ...(skipped.excluded > 0 && { not_searched }),
  };
}
