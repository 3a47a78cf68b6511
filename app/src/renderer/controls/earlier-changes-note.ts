// The line above a record with earlier unsaved changes, which the next save would otherwise include unnoticed.
import './earlier-changes-note.css';
import { button } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import type { WorkingCopy } from './working-copy.ts';

/**
 * A line that offers to discard changes left unsaved when the record was last open. After a discard, `show` draws the
 * stored record. The line disappears once nothing is unsaved. Changes that are being sent can't be discarded.
 */
export function earlierChangesNote<Value extends object>(
  copy: WorkingCopy<Value>,
  show: (value: Value) => unknown,
) {
  if (!copy.cameBack || !copy.isBegun() || !copy.place.isRecord) return null;
  function discard() {
    copy.end();
    show(copy.value());
  }
  const giveUp = button('ghost', () => t('typed_discard'), discard);
  const line: HTMLElement = h('p.earlier-changes', { role: 'status' }, () => t('copy_here'), giveUp);
  copy.onTurn(() => (giveUp.disabled = copy.oldChanges() === 'sent'));
  copy.onEnd(() => line.remove());
  return line;
}
