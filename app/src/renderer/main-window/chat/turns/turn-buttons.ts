// Adds to the bar of a message: its time, and the buttons that go on from the message, such as "Run again".
import { whileBusy } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { localize } from '../../../words/bound-texts.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { fullTime, messageTime } from '../../../words/relative-time.ts';
import {
  actionButton,
  idOf,
  isOwners,
  nameButtonsBy,
  type MessageRow,
  type TranscriptPlace,
} from '../transcript/index.ts';
import { branchFrom, retryAnswer, rewindFrom, type ChatView } from './turn-actions.ts';

const views = new WeakMap<TranscriptPlace, ChatView>();

/** Call this before the first paint to offer all turn buttons. Otherwise a message only gets the button "branch". */
export function offerTurnActions(view: ChatView) {
  views.set(view.transcript.place, view);
}

/**
 * Shows "Run again" on the last stored message if an agent wrote it, but never while the agent works. Call it when the
 * messages have changed, and when the agent begins or ends its work.
 */
export function markNewestAnswer(view: ChatView) {
  const rows = view.transcript.rows();
  const last = view.isBusy() ? undefined : rows.at(-1);
  for (const row of rows)
    row.element.classList.toggle('newest-answer', row === last && !isOwners(row.message));
}

export function turnActions(row: MessageRow & { bar: HTMLElement }) {
  const { bar, message } = row;
  const at = serverMs(message.created_at);
  nameButtonsBy(bar, row.body.firstElementChild?.textContent ?? '', () => (at ? messageTime(at) : ''));
  if (at)
    bar.prepend(
      localize(
        el('span', 'msg-time', () => messageTime(at)),
        () => fullTime(at),
        'tip',
      ),
    );
  if (!idOf(message)) return;

  bar.append(turnButton('branch', 'branch_here', 'msg-branch', () => branchFrom(row)));
  const view = views.get(row.place);
  if (!view) return;
  bar.append(
    isOwners(message)
      ? turnButton('rewind', 'rewind_here', 'msg-rewind', () => rewindFrom(view, row))
      : turnButton('refresh', 'retry_answer', 'msg-retry', () => retryAnswer(view, row)),
  );
}

function turnButton(icon: string, word: WordKey, className: string, act: () => Promise<void>) {
  const button = actionButton(icon, word, () => void whileBusy(button, act));
  button.classList.add(className);
  return button;
}
