/** Sends a document or picture to the platform, which reads its text for the agent. */
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { textOrJson } from '../../foundation/outside-values.ts';
import { apiUpload, PlatformError } from '../../platform/client.ts';
import { cut } from '../../shared/cut.ts';
import { segment } from '../../shared/platform-path.ts';
import { MAX_TEXT_RESULT, placeToOpen, type Asked, type KindRow } from '../kind-row.ts';
import { requiredPath } from './file-targets.ts';

const MB = 1024 * 1024;
const MAX_DOCUMENT_BYTES = 25 * MB;

const DOCUMENT_TYPES = new Map([
  ['.pdf', 'application/pdf'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['.csv', 'text/csv'],
  ['.rtf', 'application/rtf'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
]);

export const readDocument: KindRow = {
  request: ({ payload }) => ({ path: requiredPath(payload.path) }),

  card: (asked) => ({
    note_keys: [
      documentOf(asked).kind === 'image' ? 'perm_document_image_note' : 'perm_document_leaves_note',
    ],
  }),

  async execute(allowed) {
    const { action, signal } = allowed;
    const { name, type, kind } = documentOf(allowed);
    const bytes = await readWithinLimit(placeToOpen(allowed));
    const sent = { path: textOrJson(action.payload.path), kind, bytes: bytes.length, sent_to_platform: true };
    const caption = `A ${kind} from the owner's computer (${name}), read by the desktop app at their approval.`;
    try {
      const route = `/api/agents/${segment(action.agent_id)}/attach`;
      return { ...sent, ...textOf(await apiUpload(route, name, bytes, type, { caption }, { signal })) };
    } catch (failure) {
      if (!saysNoText(failure)) throw failure;
      const note =
        type === 'application/pdf'
          ? 'No text could be extracted. This may be a scanned PDF without a text layer; try an image of the page.'
          : 'The platform extracted no readable content from this file. Do not claim to have read it.';
      return { ...sent, text: '', no_text: true, note };
    }
  },
};

function documentOf({ action, request: { path = '' } }: Asked) {
  if (!action.agent_id) throw new Error('read_document needs the agent that asked for it');
  const type = DOCUMENT_TYPES.get(extname(path).toLowerCase());
  if (!type) {
    const endings = [...DOCUMENT_TYPES.keys()].join(' ');
    throw new Error(`read_document reads ${endings}; for a text file use read_file`);
  }
  return { name: basename(path), type, kind: type.startsWith('image/') ? 'image' : 'document' };
}

async function readWithinLimit(path: string) {
  const found = await stat(path);
  if (!found.isFile()) throw new Error('not a file');
  if (found.size > MAX_DOCUMENT_BYTES) {
    throw new Error(`the file is ${Math.round(found.size / MB)} MB; documents over 25 MB cannot be read`);
  }
  return readFile(path);
}

function textOf(answer: unknown) {
  const fields: Record<string, unknown> = Object(answer);
  const whole = textOrJson(fields.text);
  const text = cut(whole, MAX_TEXT_RESULT);
  const read = { text, truncated: Boolean(fields.truncated) || whole.length > MAX_TEXT_RESULT };
  if (text.trim()) return read;
  const note = 'The platform returned no readable content. Do not claim to have read this file.';
  return { ...read, no_text: true, note };
}

/** Whether the platform found no text in the file. The platform says so with a code or with exactly this sentence. */
function saysNoText(failure: unknown): boolean {
  if (!(failure instanceof PlatformError) || failure.status !== 422) return false;
  const { detail }: { detail?: unknown } = Object(failure.data);
  return Object(detail).code === 'attachment_no_text' || detail === 'לא הצלחתי לחלץ תוכן מהקובץ';
}
