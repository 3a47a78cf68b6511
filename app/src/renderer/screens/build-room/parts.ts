// Helpers that update elements in place, so that selected text, opened parts and buttons under the pointer stay.
import { searchable } from '../../words/searchable.ts';
import { setText } from '../host/index.ts';
import { serverDate } from '../../shared/platform-time.ts';

/** Sets an element's text, and hides the element if the text is empty. Unchanged text isn't written again. */
export function say(node: HTMLElement, text: string) {
  setText(node, text);
  node.hidden = !text;
}

/** Returns a test for texts that contain `query`. Capital and full-width letters count as ordinary ones. */
export function finder(query: string) {
  const wanted = searchable(query.normalize('NFKC').trim());
  return (text: string) => !wanted || searchable(text.normalize('NFKC')).includes(wanted);
}

/** The time of day, such as "14:05:09"; empty if `time` can't be read. */
export function clockOf(time: string, language: string): string {
  const date = serverDate(time);
  if (Number.isNaN(date.getTime())) return '';
  return date.toLocaleTimeString(language, { hour: '2-digit', minute: '2-digit', second: '2-digit' });
}
