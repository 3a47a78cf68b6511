import { el } from '../../../shared/element.ts';
import { messageTime } from '../../../words/relative-time.ts';

/** A row's title and time. Earlier days show the time too, since a folder may have several restore points a day. */
export function rowTitle(words: () => string, at: string): HTMLElement {
  const title = el('p', 'panel-row-title');
  title.dataset.rowName = '';
  title.append(el('span', '', words));
  const ms = Date.parse(at);
  if (ms) title.append(el('time', '', () => messageTime(ms)));
  return title;
}
