// Above a record that the owner had begun to change: old changes would else be saved along unseen.
import './kept-line.css';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import type { WorkingCopy } from './working-copy.ts';

/**
 * `show` draws the record as it stands, once the owner has discarded their changes. Goes as soon as nothing is unsaved. What
 * is being sent can't be discarded any more.
 */
export function keptLine<Value extends object>(copy: WorkingCopy<Value>, show: (value: Value) => unknown) {
  if (!copy.cameBack || !copy.isBegun() || !copy.place.isRecord) return null;
  function discard() {
    copy.end();
    show(copy.value());
  }
  const giveUp = button('ghost', () => t('typed_discard'), discard);
  const line: HTMLElement = h('p.kept-line', { role: 'status' }, () => t('copy_here'), giveUp);
  copy.onTurn(() => (giveUp.disabled = copy.oldChanges() === 'sent'));
  copy.onEnd(() => line.remove());
  return line;
}
