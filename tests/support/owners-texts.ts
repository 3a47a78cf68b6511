/**
 * For random tests, in which an owner and agents work in one folder (`random-cases.ts`): keeps track of who wrote which
 * text, and finds texts that a restore or an undo has wrongly removed, kept or brought back. Each line names its
 * author: "O1" is the owner's, "A2" an agent's.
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
  /** How many events had happened when the owner deleted the file. */
  deletedAt?: number;
}

interface Ended {
  before: Texts;
  after: Texts;
  /** The name of the file whose change the owner has undone. Not set after a restore. */
  undone?: string;
}

interface Restored extends Ended {
  /** The files at the restore point. */
  saved: Texts;
  /** Whether the app has asked about this file before the restore. The owner has then left the file as it was. */
  isAsked(name: string): boolean;
  /** Whether a file's text after the restore counts as unchanged. Without this function, the texts must be equal. */
  isSame?: (now: string | undefined, before: string) => boolean;
}

export function openTexts({ story, faults }: Trial) {
  const documents: Document[] = [];
  /** The documents by the names that their files have now. */
  const places = new Map<string, Document>();
  /**
   * Who last changed each file, by its name. "app" stands for a restore or an undo, "meanwhile" for the owner during an
   * agent's command.
   */
  const lastChangedBy = new Map<string, 'owner' | 'agent' | 'app' | 'meanwhile'>();
  /** The files as agents have left them: each entry is a name, directly followed by the text. */
  const leftByAgents = new Set<string>();

  let countLines = 0;
  /** Makes a line that is longer than all before it, since most edits change a file's size. */
  const newLine = (who: 'O' | 'A') => `${who}${++countLines}${'-'.repeat(2 ** countLines)}\n`;

  /** Adds a new document of the owner's. */
  function begin(name: string, text: string): Document {
    const document = { newest: text, texts: new Set([text]) };
    places.set(name, document);
    documents.push(document);
    return document;
  }

  /**
   * Notes a fault if the owner's work was changed, or if an agent's work is still there although the restore point
   * (`saved`) doesn't contain it.
   */
  function judge({ before, after, undone, saved, isAsked, isSame = Object.is }: Restored) {
    // undoing the move of a file brings it back to its old place
    const isMovedBack = (name: string, text: string) =>
      !(name in after) &&
      Object.keys(after).some((place) => !(place in before) && isSame(after[place], text));
    for (const [name, text] of Object.entries(before)) {
      if (undone && isMovedBack(name, text)) continue;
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

  /**
   * Notes a fault if a file that the owner deleted after the restore point is there again. `since` is the number of
   * events before that point.
   */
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
