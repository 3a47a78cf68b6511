// What stands where data will go: while it loads, and when it didn't.
import { button, el } from '../shared/element.ts';
import { readAgainFor } from '../shared/outdated.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { t, tf, type WordKey } from '../words/lookup.ts';

export function loadingNote(titleKey?: WordKey): HTMLElement {
  const note = el('div', 'load-note');
  note.role = 'status';
  note.append(
    el('span', 'spinner'),
    el('span', '', () => (titleKey ? tf('loading_named', { name: t(titleKey) }) : t('loading_short'))),
  );
  return note;
}

/** One sentence, with a button when there is a way to try again, which happens by itself too (`shared/outdated.ts`). `fallbackKey` words a failure of no known kind. */
export function failedNote(failure: unknown, retry?: () => unknown, fallbackKey?: WordKey): HTMLElement {
  const sentence = el('p', 'empty', () => friendlyError(failure, fallbackKey));
  sentence.role = 'alert';
  if (!retry) return sentence;
  const note = el('div', 'fail-note');
  note.append(
    sentence,
    button('ghost', () => t('request_retry'), retry),
  );
  readAgainFor(note, retry);
  return note;
}
