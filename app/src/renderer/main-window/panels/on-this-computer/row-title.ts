import { el } from '../../../shared/element.ts';
import { messageTime } from '../../../words/relative-time.ts';

/** With the time of day also for earlier days: it is what tells two restore points of one folder apart. */
export function rowTitle(words: () => string, at: string): HTMLElement {
  const title = el('p', 'panel-row-title');
  title.dataset.rowName = '';
  title.append(el('span', '', words));
  const ms = Date.parse(at);
  if (ms) title.append(el('time', '', () => messageTime(ms)));
  return title;
}
