/** Works out what a file becomes when exact passages are replaced. Writes nothing. */
import { commonEnds } from '../../shared/line-diff.ts';
import { sha256 } from '../../foundation/file-digest.ts';
import { asList, textOrJson } from '../../foundation/outside-values.ts';
import { BYTE_ORDER_MARK, loadText } from '../../foundation/text-file.ts';
import { checkSize } from './saving.ts';

/** Finds half an emoji in the agent's text. Replacing it inside a whole emoji would leave an invalid character. */
const HALF_A_CHARACTER = /\p{Surrogate}/u;

interface EditPlan {
  before: string;
  after: string;
  /** The new content, with the file's byte-order mark and line ends. */
  bytes: Buffer;
  /** The digest of the old content. */
  madeFrom: string;
}

/** One edit as counts of line ends: in the replaced text, in the new text, and in each unchanged part around them. */
interface Replacement {
  old: number;
  written: number;
  around: number[];
}

export class EditRefusal extends Error {
  /** True if the message reveals that the file contains a text that the agent named. */
  readonly confirmsText: boolean;

  constructor(sentence: string, confirmsText: boolean) {
    super(sentence);
    this.confirmsText = confirmsText;
  }
}

export async function planEdit(path: string, given: unknown): Promise<EditPlan> {
  const edits = asList(given).filter(Boolean);
  if (!edits.length) throw new Error('edits is required: [{old_text, new_text}]');
  const { raw, utf8, body, bom, crlf, mixed } = await loadText(path);
  if (!utf8) throw new Error('this file is not UTF-8 text, so changing it here would damage it');

  const before = withPlainEnds(body);
  const { after, replacements } = applyEdits(before, edits);
  const content = mixed
    ? withEndsOf(body, after, replacements)
    : crlf
      ? after.replaceAll('\n', '\r\n')
      : after;
  const bytes = Buffer.from(bom ? BYTE_ORDER_MARK + content : content);
  checkSize(bytes.length);
  return { before, after, bytes, madeFrom: sha256(raw) };
}

/** Applies the edits, each to the text that the previous one has made. If one fails, the file isn't changed. */
function applyEdits(text: string, edits: readonly unknown[]) {
  let edited = text;
  const replacements: Replacement[] = [];
  for (const [index, edit] of edits.entries()) {
    const { old_text, new_text, all }: Record<string, unknown> = Object(edit);
    const [oldText, newText] = [withPlainEnds(textOrJson(old_text)), withPlainEnds(textOrJson(new_text))];
    const around = oldText && !HALF_A_CHARACTER.test(oldText) ? edited.split(oldText) : [edited];
    const count = around.length - 1;

    const objection = objectionTo(oldText, newText, count, all === true);
    if (objection) {
      const which = edits.length > 1 ? `edit ${index + 1}: ` : '';
      throw new EditRefusal(which + objection, index > 0 || (count > 1 && oldText !== newText));
    }
    // checked before the new text is built, because a huge one could fill the memory
    checkSize(edited.length + count * (newText.length - oldText.length));
    edited = around.join(newText);
    replacements.push({
      old: countEnds(oldText),
      written: countEnds(newText),
      around: around.map(countEnds),
    });
  }
  return { after: edited, replacements };
}

function objectionTo(oldText: string, newText: string, count: number, all: boolean): string | undefined {
  if (!oldText) return 'old_text is empty. To create a file or replace all of it use write_file.';
  if (oldText === newText) return 'old_text and new_text are the same';
  if (!count) {
    return 'old_text was not found. The file was not changed. Read that part again and copy it exactly, spaces included.';
  }
  if (count === 1 || all) return undefined;
  return `old_text appears ${count} times. The file was not changed. Give more of the lines around it, or pass all:true to change every one.`;
}

const withPlainEnds = (text: string) => text.replaceAll('\r\n', '\n');

const countEnds = (text: string) => text.match(/\n/g)?.length ?? 0;

/**
 * Restores the line ends of a file with both kinds: unedited lines keep theirs, new lines get the more frequent kind.
 * In a spreadsheet's export the kind tells the end of a row from a line break within a cell.
 */
function withEndsOf(original: string, edited: string, replacements: Replacement[]): string {
  const ends = original.match(/\r?\n/g) ?? [];
  const usual = ends.filter((end) => end === '\r\n').length * 2 >= ends.length ? '\r\n' : '\n';
  const untouched = replacements.reduce(endsAfter, ends);
  const lines = edited.split('\n');
  const { head, tail } = commonEnds(original.split(/\r?\n/), lines);

  function endOf(index: number): string | undefined {
    const fromLast = lines.length - 1 - index;
    if (fromLast === 0) return '';
    if (index < head) return ends[index];
    return fromLast <= tail ? ends[ends.length - fromLast] : untouched[index];
  }
  return lines.map((line, index) => line + (endOf(index) ?? usual)).join('');
}

/** Returns the line ends after an edit. The line ends of the new text are undefined. */
function endsAfter(ends: (string | undefined)[], { old, written, around }: Replacement) {
  let next = 0;
  return around.flatMap((count, index) => {
    const kept = ends.slice(next, next + count);
    next += count + old;
    return index ? Array<string | undefined>(written).fill(undefined).concat(kept) : kept;
  });
}
