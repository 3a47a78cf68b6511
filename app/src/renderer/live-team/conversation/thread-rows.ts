// Which of a conversation's messages are shown, and in what form.
import { serverMs } from '../../shared/platform-time.ts';
import { fieldsOf, type Fields } from '../live-model/records.ts';
import { str } from '../page/text.ts';

export interface ThreadRow {
  id: string;
  /** `me`: a message of the owner; `ag`: one of the agent; `note`: a notice; `ack`: what the agent has understood. */
  kind: 'me' | 'ag' | 'note' | 'ack';
  text: string;
  at: number;
  meta: Fields;
  /** True for a note on the agent's progress, which is hidden once the agent has answered. */
  progress?: boolean;
  /** A summary of what the row shows; the row is redrawn when the summary changes. */
  sig: string;
  /** Set until the platform has the message: `queued` while its files are being read, `sent` while it is being sent. */
  waits?: 'sent' | 'queued';
}

/** Sources of system messages that are shown to the owner. */
const NOTICES = ['approval_decision_receipt', 'approval_continuation_queued', 'local_ai_note'];

function kindOf(role: string, { not_completion, source }: Fields): ThreadRow['kind'] | undefined {
  if (role === 'user') return 'me';
  if (role === 'assistant') return not_completion === true || source === 'work_progress' ? 'note' : 'ag';
  return role === 'system' && NOTICES.includes(str(source)) ? 'note' : undefined;
}

function rowOf(message: Fields): ThreadRow[] {
  const meta = fieldsOf(message.metadata);
  const role = str(message.role);
  const kind = kindOf(role, meta);
  const text = str(message.text) || str(message.content);
  if (!kind || !text) return [];
  const at = serverMs(message.created_at as string);
  return [
    {
      id: str(message.id) || `${role} ${at} ${text.length}`,
      kind,
      text,
      at,
      meta,
      progress: kind === 'note' && role === 'assistant' && meta.turn_status !== 'received',
      sig: `${text.length}:${str(message.status)}`,
    },
  ];
}

/** The rows to show for the messages. `hasEnded` is true if no run works on the conversation any more. */
export function threadRows(messages: Fields[], hasEnded: boolean): ThreadRow[] {
  const rows = messages
    .flatMap(rowOf)
    .sort((one, other) => (one.at && other.at ? one.at - other.at : 0))
    .filter((row, at, all) => row.kind !== all[at + 1]?.kind || row.text !== all[at + 1]?.text);
  const lastAnswer = rows.findLastIndex(({ kind }) => kind === 'ag');
  const lastOwn = rows.findLastIndex(({ kind }) => kind === 'me');
  return rows.filter(({ progress, meta }, at) => {
    const isReceipt = meta.turn_status === 'received' && at < lastAnswer;
    return !((progress || isReceipt) && (at < lastAnswer || (hasEnded && at > lastOwn)));
  });
}
