import { busyButton } from '../../../controls/busy-button.ts';
import { failureLine } from '../../../controls/fields.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { el, type Words } from '../../../shared/element.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';

interface Archived {
  title: Words;
  sub: Words;
  restoreLabel: Words;
  /** Restores the agent or conversation. If this fails, the row says why. */
  restore(): Promise<void>;
}

/** An archived agent or conversation, with the button that restores it. */
export function archiveRow({ title, sub, restoreLabel, restore }: Archived) {
  const error = failureLine();
  const words = el('div', 'meta');
  words.append(ownDirection('name pi-title', title), el('span', 'sub pi-sub', sub), error);

  const control = busyButton('', restoreLabel, () => {
    error.textContent = '';
    return restore().catch((failure) => sayFailed(error, failure, () => friendlyError(failure)));
  });
  const row = el('div', 'panel-item archive-row');
  row.append(words, control);
  return { row, control };
}
