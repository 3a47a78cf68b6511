import { h } from '../../shared/h.ts';
import { useStage } from '../runtime/screen.ts';

interface ConfirmRequest {
  title: string;
  message?: string;
  /** The previous message, if the question is repeated because its facts have changed. Lines that differ are marked. */
  before?: string;
  confirmLabel: string;
  cancelLabel?: string;
  danger?: boolean;
  /** While a question with this key is open, a second one isn't shown, and counts as answered with no. */
  dedupeKey?: string;
}

let latest: Promise<unknown> = Promise.resolve();
const open = new Map<string, Promise<boolean>>();

/** Asks in the window's dialog, in the screen's language and theme. A second question waits for the first answer. */
export function useConfirmDialog() {
  const { ctx, portal } = useStage();

  return function confirmDialog(request: ConfirmRequest): Promise<boolean> {
    const { title, message, before, confirmLabel, cancelLabel, danger, dedupeKey } = request;
    const same = dedupeKey !== undefined && open.get(dedupeKey);
    if (same) return same.then(() => false);
    const answer = latest.then(() =>
      ctx.confirm(before === undefined ? (message ?? '') : marked(message ?? '', before), {
        title,
        ok: confirmLabel,
        cancel: cancelLabel,
        danger,
        within: portal,
      }),
    );
    latest = answer.catch(() => {});
    if (dedupeKey !== undefined) {
      open.set(dedupeKey, answer);
      void latest.then(() => open.delete(dedupeKey));
    }
    return answer;
  };
}

function marked(message: string, before: string) {
  const same = before.split('\n');
  return message
    .split('\n')
    .map((line) => h('p', { dataset: same.includes(line) ? {} : { changed: '' } }, line));
}
