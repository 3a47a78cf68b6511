// Notes in place of data, while it loads or after loading has failed.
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

/**
 * One sentence that explains the failure, with a button for `retry`. Also retries by itself, for example when the owner
 * comes back to the window. `fallbackKey` is the text for an unknown kind of failure.
 */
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
