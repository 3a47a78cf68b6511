// The strip above data that is still shown although it couldn't be read again.
import './old-note.css';
import { iconEl } from '../look/icons.ts';
import type { Words } from '../shared/element.ts';
import { h, type Child } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { readAgainFor } from '../shared/outdated.ts';
import { busyButton } from './busy-button.ts';

export function oldNote(why: Words, retry: () => unknown) {
  const note = troubleNote(
    [h('strong', () => t('panel_may_be_old')), ' ', h('span', why)],
    busyButton('', () => t('request_retry'), retry),
  );
  readAgainFor(note, retry);
  return note;
}

/** A strip that looks like `oldNote`, with the caller's text and button. */
export const troubleNote = (sentences: Child, retry: HTMLElement) =>
  h('.old-note', iconEl('warning', 16), h('p', { role: 'alert' }, sentences), retry);
