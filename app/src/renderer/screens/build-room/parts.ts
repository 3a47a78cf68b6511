// Small pieces that several views of the room are drawn with. They change in place, so that whatever the owner has
// selected, opened or is about to press stays.
import { searchable } from '../../words/searchable.ts';
import { fill } from '../host/index.ts';
import { serverDate } from '../../shared/platform-time.ts';

/** A line that is gone while it has nothing to say. What already stands isn't written again. */
export function say(node: HTMLElement, text: string) {
  if (node.textContent !== text) fill(node, text);
  node.hidden = !text;
}

/** Whether a shown text holds what was typed; nothing typed is in every text. Width and form of letters don't count. */
export function finder(query: string) {
  const wanted = searchable(query.normalize('NFKC').trim());
  return (text: string) => !wanted || searchable(text.normalize('NFKC')).includes(wanted);
}

/** "14:05:09" of a platform time; empty for none. */
export function clockOf(time: string, language: string): string {
  const date = serverDate(time);
  if (Number.isNaN(date.getTime())) return '';
  return date.toLocaleTimeString(language, { hour: '2-digit', minute: '2-digit', second: '2-digit' });
}
