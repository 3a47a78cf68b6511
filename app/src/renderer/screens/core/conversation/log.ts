// What was said and done in the conversation, and what of it is told only once.
import { keepLines, plain } from '../text.ts';

/** The first four are said, the others are notes between them. */
export type EntryKind = 'you' | 'answer' | 'core' | 'error' | 'agent' | 'done' | 'step';

export interface Entry {
  id: string;
  kind: EntryKind;
  /** On one line. */
  text: string;
  /** With its lines. */
  full: string;
  at: number;
  /** Of the platform's message it comes from. */
  message?: string;
  /** A second line of a note. */
  detail?: string;
  /** What a press on a note does. */
  open?(): unknown;
  /** It was there when the conversation was opened. */
  isOld?: boolean;
}

export type EntryExtra = Partial<Pick<Entry, 'full' | 'message' | 'detail' | 'open'>>;

const MOST = 160;
const LATEST = 12;
/**
 * The same answer comes from the run that is followed and from the conversation that is read again. Its id tells it from
 * another in the same words; one that was only heard has none.
 */
const SAME_ANSWER_MS = 90_000;

export function openLog(clock = Date.now) {
  let rows: Entry[] = [];
  let count = 0;

  function isTold(kind: EntryKind, text: string, message?: string) {
    const isSame = (row: Entry) => row.kind === kind && row.text === text;
    if (message) {
      const row =
        rows.find((one) => one.message === message) ?? rows.findLast((one) => isSame(one) && !one.message);
      if (row) row.message = message;
      return row !== undefined;
    }
    const last = rows.at(-1);
    if (last && isSame(last)) return true;
    const since = clock() - SAME_ANSWER_MS;
    return kind === 'answer' && rows.slice(-LATEST).some((row) => isSame(row) && row.at > since);
  }

  return {
    rows: () => rows,
    /** "told" for what stands there already, "empty" for what has no words. */
    add(kind: EntryKind, words: string, extra: EntryExtra = {}): 'added' | 'told' | 'empty' {
      const text = plain(words);
      if (!text) return 'empty';
      if (isTold(kind, text, extra.message)) return 'told';
      const full = kind === 'answer' || kind === 'core' ? keepLines(words) : words;
      rows = [...rows.slice(-MOST), { id: `row-${++count}`, kind, text, full, at: clock(), ...extra }];
      return 'added';
    },
    /** The conversation as it was before it was opened here. */
    begin(history: Pick<Entry, 'kind' | 'full' | 'at' | 'message'>[]) {
      rows = history.map((row) => ({ ...row, id: `row-${++count}`, text: plain(row.full), isOld: true }));
    },
  };
}
