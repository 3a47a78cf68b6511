import { useScreen } from '../runtime/index.ts';

interface ConfirmRequest {
  title: string;
  message?: string;
  confirmLabel: string;
  cancelLabel?: string;
  danger?: boolean;
  /** Asked again under the same key while it is open, it shows nothing more and is answered no. */
  dedupeKey?: string;
}

let latest: Promise<unknown> = Promise.resolve();
const open = new Map<string, Promise<boolean>>();

/** The window's question. One at a time: the next waits for the answer to the one before. */
export function useConfirmDialog() {
  const { confirm } = useScreen();

  return function confirmDialog(request: ConfirmRequest): Promise<boolean> {
    const { title, message, confirmLabel, cancelLabel, danger, dedupeKey } = request;
    const same = dedupeKey !== undefined && open.get(dedupeKey);
    if (same) return same.then(() => false);
    const answer = latest.then(() =>
      confirm(message ?? '', { title, ok: confirmLabel, cancel: cancelLabel, danger }),
    );
    latest = answer.catch(() => {});
    if (dedupeKey !== undefined) {
      open.set(dedupeKey, answer);
      void latest.then(() => open.delete(dedupeKey));
    }
    return answer;
  };
}
