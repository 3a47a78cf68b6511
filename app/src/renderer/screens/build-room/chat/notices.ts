// Temporary lines above the conversation: one opens a new result, one brings back replaced text of the message box.
import { fill, h } from '../../host/index.ts';
import { button, type MakingContext } from '../../kits/making/index.ts';
import type { Result } from '../model/result.ts';
import { t } from '../words.ts';

const UNDO_MS = 9000;

export function notices(ctx: MakingContext, showResult: (result: Result) => void) {
  const ready = h('div');
  const replaced = h('div');
  let endUndo = () => {};

  const clearReady = () => void fill(ready);
  const line = (text: string, ...acts: HTMLElement[]) =>
    h('.ns-row.wr-notice', { role: 'status' }, h('span.ns-grow', text), acts);

  return {
    node: h('.ck-talk-column.wr-notices', ready, replaced),
    clearReady,
    offerResult(result: Result, text = t('cr_wr_result_ready')) {
      const open = button(t('open'), () => showResult(result), { kind: 'primary', small: true });
      const close = button('', clearReady, { icon: 'close', title: t('close'), small: true });
      fill(ready, line(text, open, close));
    },
    offerUndo(undo: () => void) {
      endUndo();
      const back = button(t('undo'), bringBack, { kind: 'plain', icon: 'rewind', small: true });
      fill(replaced, line(t('cr_wr_draft_replaced'), back));
      endUndo = ctx.later(UNDO_MS, () => fill(replaced));
      function bringBack() {
        endUndo();
        fill(replaced);
        undo();
      }
    },
  };
}
