/** What replacing exact passages would make of a file. Nothing here writes. */
import { commonEnds } from '../../foundation/line-difference.ts';
import { asText } from '../../foundation/outside-values.ts';
import { BYTE_ORDER_MARK, loadText } from '../../foundation/text-file.ts';
import { checkSize } from './saving.ts';

export interface EditPlan {
  before: string;
  after: string;
  /** The new content, with the byte-order mark and the line ends that the file had. */
  bytes: Buffer;
}

export class EditRefusal extends Error {
  /** The sentence gives away that the file holds a text which the agent named. */
  readonly confirmsText: boolean;

  constructor(sentence: string, confirmsText: boolean) {
    super(sentence);
    this.confirmsText = confirmsText;
  }
}

export async function planEdit(path: string, given: unknown): Promise<EditPlan> {
  const edits = Array.isArray(given) ? given.filter(Boolean) : [];
  if (!edits.length) throw new Error('edits is required: [{old_text, new_text}]');
  const { utf8, body, bom, crlf, mixed } = await loadText(path);
  if (!utf8) throw new Error('this file is not UTF-8 text, so changing it here would damage it');

  const before = withPlainEnds(body);
  const after = applyEdits(before, edits);
  const content = mixed ? withEndsOf(body, after) : crlf ? after.replaceAll('\n', '\r\n') : after;
  const bytes = Buffer.from(bom ? BYTE_ORDER_MARK + content : content);
  checkSize(bytes.length);
  return { before, after, bytes };
}

/** In their order, each on what the ones before it made; all or none. */
export function applyEdits(text: string, edits: readonly unknown[]): string {
  let edited = text;
  for (const [index, edit] of edits.entries()) {
    const { old_text, new_text, all }: Record<string, unknown> = Object(edit);
    const [oldText, newText] = [withPlainEnds(asText(old_text)), withPlainEnds(asText(new_text))];
    const around = oldText ? edited.split(oldText) : [edited];
    const count = around.length - 1;

    const objection = objectionTo(oldText, newText, count, all === true);
    if (objection) {
      const which = edits.length > 1 ? `edit ${index + 1}: ` : '';
      throw new EditRefusal(which + objection, index > 0 || (count > 1 && oldText !== newText));
    }
    checkSize(edited.length + count * (newText.length - oldText.length)); // before it fills the memory
    edited = around.join(newText);
  }
  return edited;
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

/** In a file with both kinds of line end, the lines before and after the edits keep theirs; the rest gets the usual one. */
function withEndsOf(original: string, edited: string): string {
  const ends = original.match(/\r?\n/g) ?? [];
  const usual = ends.filter((end) => end === '\r\n').length * 2 >= ends.length ? '\r\n' : '\n';
  const lines = edited.split('\n');
  const { head, tail } = commonEnds(original.split(/\r?\n/), lines);

  function endOf(index: number): string | undefined {
    const fromLast = lines.length - 1 - index;
    if (fromLast === 0) return '';
    if (index < head) return ends[index];
    return fromLast <= tail ? ends[ends.length - fromLast] : undefined;
  }
  return lines.map((line, index) => line + (endOf(index) ?? usual)).join('');
}
