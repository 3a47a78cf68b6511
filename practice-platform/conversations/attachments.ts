// Files given to an agent. The hosted platform reads them; this one only confirms what it got.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call, type Reply, type Routes } from '../server/routes.ts';

export const spokenWords = 'Please order ten sacks of rye flour for Monday.';

export const attachments = ({ accountOf }: Accounts): Routes => ({
  'POST /api/agents/{agent}/attach': (call) => {
    accountOf(call);
    return readFile(call);
  },
});

/**
 * The file's name decides the answer: "scan…" has no text, "long…" is read only in part, "slow…" takes a while, "hang…"
 * gets none. All sounds have the same transcript.
 */
export async function readFile(call: Call): Promise<Reply> {
  const { file, purpose } = call.body;
  if (!(file instanceof File)) throw new Refusal(422, 'An attachment needs a file');
  if (file.name.startsWith('scan')) return { status: 422, body: { detail: { code: 'attachment_no_text' } } };
  if (file.name.startsWith('slow')) await pause(8000, undefined, { signal: call.gone });
  if (file.name.startsWith('hang')) await once(call.gone, 'abort');
  if (file.type.startsWith('audio/')) return { body: { kind: 'audio', text: spokenWords } };
  const what = purpose === 'screen' ? "A picture of the owner's screen" : `The file ${file.name}`;
  const text = `${what} (${file.type}, ${file.size} bytes).`;
  const kind = file.type.startsWith('image/') ? 'image' : 'document';
  const image_ref =
    kind === 'image' && purpose === 'message' ? `/api/uploads/${randomUUID()}.png` : undefined;
  return { body: { kind, text, truncated: file.name.startsWith('long'), image_ref } };
}
