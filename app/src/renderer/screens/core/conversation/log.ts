// The log of a conversation: what was said and done, without repeats.
import { keepLines, plain } from '../text.ts';

/** The first four kinds are speech bubbles, the others are notes between them. */
export type EntryKind = 'you' | 'answer' | 'core' | 'error' | 'agent' | 'done' | 'step';

export interface Entry {
  id: string;
  kind: EntryKind;
  /** The words as one line of plain text. */
  text: string;
  /** The words with their line breaks. */
  full: string;
  at: number;
  /** Id of the platform's message that the entry comes from. */
  message?: string;
  /** A second line of a note. */
  detail?: string;
  /** What a press on a note does. */
  open?(): unknown;
  /** Whether the entry is from before the conversation was opened here. Such an entry appears without an animation. */
  isOld?: boolean;
}

export type EntryExtra = Partial<Pick<Entry, 'full' | 'message' | 'detail' | 'open'>>;

const MOST = 160;
const LATEST = 12;
/**
 * The app may get an answer twice. Message ids show this, but a spoken answer has none. So an answer without an id is
 * left out if the log got one with the same words within this time.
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
    /** Returns "told" if the log already shows the words, and "empty" if there are no words. */
    add(kind: EntryKind, words: string, extra: EntryExtra = {}): 'added' | 'told' | 'empty' {
      const text = plain(words);
      if (!text) return 'empty';
      if (isTold(kind, text, extra.message)) return 'told';
      const full = kind === 'answer' || kind === 'core' ? keepLines(words) : words;
      rows = [...rows.slice(-MOST), { id: `row-${++count}`, kind, text, full, at: clock(), ...extra }];
      return 'added';
    },
    /** Fills the log with the earlier messages of a conversation. */
    begin(history: Pick<Entry, 'kind' | 'full' | 'at' | 'message'>[]) {
      rows = history.map((row) => ({ ...row, id: `row-${++count}`, text: plain(row.full), isOld: true }));
    },
  };
}
