import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { t } from '../words.ts';
import { recorderPanel } from './recorder.ts';

/** Asks whether a running recording may be discarded. */
export const mayDiscard = ({ ctx }: Brain) =>
  ctx.confirm(t('confirm_leave_recording'), { ok: t('leave'), cancel: t('keep_recording'), danger: true });

/** Records into the open notebook. Closing the sheet during a recording asks first. */
export function openRecorderSheet(brain: Brain, book: OpenNotebook) {
  const { ctx, box } = brain;
  let close = () => {};
  const recorder = recorderPanel(brain, { id: book.id, title: book.title }, () => {
    if (!recorder.isBusy()) close();
    return book.reload();
  });

  async function show() {
    const sheet = ctx.sheet({ over: box, title: t('record_meeting'), body: recorder.node });
    close = sheet.close;
    await sheet.closed;
    if (ctx.signal.aborted) return;
    if (!recorder.isBusy()) return recorder.letGo();
    const isLeft = await mayDiscard(brain);
    if (ctx.signal.aborted) return;
    if (!isLeft) return show();
    recorder.discard();
  }
  void show();
}
