/** Reads a text file, whole or some of its lines. */
import { readFile as readBytes, stat } from 'node:fs/promises';
import { sha256File } from '../../foundation/file-digest.ts';
import { asCount } from '../../foundation/outside-values.ts';
import { decodeText, isBinary, loadText, MAX_TEXT_BYTES } from '../../foundation/text-file.ts';
import { cut } from '../../shared/cut.ts';
import type { TextEncoding } from '../../shared/table-text.ts';
import { MAX_TEXT_RESULT, placeToOpen, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { requiredPath } from './file-targets.ts';
import { noteKnown } from './known-versions.ts';

export const readFile: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.path) }),
  async execute(allowed) {
    const { action } = allowed;
    const { payload } = action;
    const place = placeToOpen(allowed);
    const isText = (await stat(place)).size <= MAX_TEXT_BYTES;
    if (isText) noteKnown(action, place, await sha256File(place));
    return payload.start_line || payload.line_count ? readPart(place, payload) : readWhole(place);
  },
};

async function readWhole(path: string) {
  const found = await stat(path);
  if (found.isDirectory()) throw new Error('path is a directory — use list_dir');
  if (!found.isFile()) throw new Error('not a file'); // a pipe or device might never end
  if (found.size > MAX_TEXT_BYTES) throw new Error('file larger than 5MB');
  const bytes = await readBytes(path);
  if (isBinary(bytes)) throw new Error('binary file — only text files can be read');
  const { text, encoding } = decodeText(bytes);
  return {
    content: cut(text, MAX_TEXT_RESULT),
    truncated: text.length > MAX_TEXT_RESULT,
    size: bytes.length,
    ...toldEncoding(encoding),
  };
}

/** Tells the agent about an unusual encoding: its commands have to expect that, and it may lack some characters. */
const toldEncoding = (encoding: TextEncoding) => (encoding === 'utf-8' ? {} : { encoding });

async function readPart(path: string, payload: OutboxAction['payload']) {
  const { body, size, encoding } = await loadText(path);
  const lines = body.split(/\r?\n/);
  const start_line = asCount(payload.start_line, { usual: 1 });
  const count = asCount(payload.line_count, { usual: 400, most: 4000 });

  const wanted = lines.slice(start_line - 1, start_line - 1 + count).join('\n');
  const content = cut(wanted, MAX_TEXT_RESULT);
  const isCut = content.length < wanted.length;
  const end_line = Math.min(lines.length, start_line - 1 + (isCut ? content.split('\n').length : count));
  // the last line may be cut although no line is missing
  const truncated = isCut || end_line < lines.length;
  return {
    content,
    start_line,
    end_line,
    total_lines: lines.length,
    size,
    truncated,
    ...toldEncoding(encoding),
  };
}
