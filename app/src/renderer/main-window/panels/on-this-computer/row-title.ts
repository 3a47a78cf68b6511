import { el } from '../../../shared/element.ts';
import { messageTime } from '../../../words/relative-time.ts';

/**
 * A row's title with the date and time. The time is shown for earlier days too, since only the time distinguishes
 * restore points of the same folder.
 */
export function rowTitle(words: () => string, at: string): HTMLElement {
  const title = el('p', 'panel-row-title');
  title.dataset.rowName = '';
  title.append(el('span', '', words));
  const ms = Date.parse(at);
  if (ms) title.append(el('time', '', () => messageTime(ms)));
  return title;
}
