/**
 * Whose the texts of a random case are, and whether they are where they must be. Each line names who wrote it: "O1" is
 * the owner's, "A2" an agent's.
 */
import type { Trial } from './random-cases.ts';

/** The texts of files by name. */
export type Texts = Record<string, string>;

export const linesOf = (text: string) => text.split('\n').filter(Boolean);
export const contains = (text: string, part: string) =>
  linesOf(part).every((line) => linesOf(text).includes(line));
/** "O1+A3" for a text with these two lines. */
export const inShort = (text: string) => linesOf(text).join('+').replaceAll('-', '');
export const summary = (files: Texts) =>
  Object.entries(files)
    .map(([name, text]) => `${name}=${inShort(text)}`)
    .join(' ');

/** The names of what was added, changed or removed. */
export const changedNames = (before: Texts, after: Texts) =>
  Object.keys({ ...before, ...after }).filter((name) => after[name] !== before[name]);

/** A file of the owner's, also after it was moved, with all texts that it has had. */
export interface Document {
  newest: string;
  texts: Set<string>;
  /** The number of events before the owner deleted it. */
  deletedAt?: number;
}

interface Ended {
  before: Texts;
  after: Texts;
  /** The name of the file, if the owner has only undone the change to one. */
  undone?: string;
}

interface Restored extends Ended {
  /** The files at the restore point. */
  saved: Texts;
  /** Whether the app has asked about a file. The owner has kept those. */
  isAsked(name: string): boolean;
  /** Whether a text of the owner's is as it was. */
  isSame?: (now: string | undefined, before: string) => boolean;
}

export function openTexts({ story, faults }: Trial) {
  const documents: Document[] = [];
  /** Where each document is now. */
  const places = new Map<string, Document>();
  /** "app" for what the owner has restored. */
  const lastChangedBy = new Map<string, 'owner' | 'agent' | 'app' | 'meanwhile'>();
  /** Names with the texts that agents have left there. */
  const leftByAgents = new Set<string>();

  let countLines = 0;
  /** Each line has another length, since most edits change a file's size. */
  const newLine = (who: 'O' | 'A') => `${who}${++countLines}${'-'.repeat(2 ** countLines)}\n`;

  /** The owner has a new document. */
  function begin(name: string, text: string): Document {
    const document = { newest: text, texts: new Set([text]) };
    places.set(name, document);
    documents.push(document);
    return document;
  }

  /** Finds work of the owner's that is gone, and an agent's that is still there though it wasn't `saved`. */
  function judge({ before, after, undone, saved, isAsked, isSame = Object.is }: Restored) {
    for (const [name, text] of Object.entries(before)) {
      const by = lastChangedBy.get(name) ?? 'owner';
      const isOwners = by === 'owner' && !leftByAgents.has(name + text) && text.includes('O');
      if (!isSame(after[name], text) && (undone ? !`${name}/`.startsWith(`${undone}/`) : isOwners)) {
        faults.push("the owner's file was changed");
        story.push(`${name} was the owner's`);
      }
      const wanted = undone ? text : saved[name];
      if (after[name] === text && wanted !== text && by === 'agent' && !isAsked(name)) {
        faults.push("the agent's work stayed");
        story.push(`${name} was an agent's`);
      }
    }
  }

  /** Finds what the owner had deleted and is there again. `since` is the number of events before the restore point. */
  function judgeDeleted({ before, after, undone }: Ended, since = 0) {
    for (const [name, text] of Object.entries(after)) {
      const own = documents.filter(({ texts }) => texts.has(text));
      const isNew = name !== undone && !Object.values(before).includes(text);
      if (isNew && own.length && own.every(({ deletedAt = -1 }) => deletedAt >= since)) {
        faults.push('what the owner had deleted came back');
        story.push(`${name} was deleted`);
      }
    }
  }

  return { documents, places, lastChangedBy, leftByAgents, newLine, begin, judge, judgeDeleted };
}
