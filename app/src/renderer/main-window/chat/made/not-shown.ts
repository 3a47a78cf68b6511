// The note in place of a file that couldn't be loaded.
import type { MediaResult } from '../../../../shared/records/media.ts';
import { el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { fillAgain } from './media-frame.ts';

type Status = MediaResult['status'];

export const mayComeLater = (status: Status) => ['offline', 'server_error', 'error'].includes(status);

/** Says why the file isn't shown, with a retry button if another try could help. */
export function notShownNote(frame: Element, status: Status, words = pictureWords(status)): HTMLElement {
  const note = el('span', 'md-image-note');
  note.dir = 'auto'; // the reply around it may be in another language
  note.append(el('span', '', () => t(words)));
  if (!mayComeLater(status)) return note;
  note.append(
    mediaButton('request_retry', (button) => {
      if (button.ariaBusy) return;
      button.ariaBusy = 'true';
      fillAgain(frame);
    }),
  );
  return note;
}

/** A small button beside media. The picture may be inside a link, which a click on the button must not follow. */
export function mediaButton(word: WordKey, press: (button: HTMLElement) => unknown): HTMLElement {
  const button = el('button', 'ghost tiny-btn', () => t(word));
  button.dir = 'auto';
  button.onclick = (event) => {
    event.preventDefault();
    event.stopPropagation();
    void press(button);
  };
  return button;
}

function pictureWords(status: Status): WordKey {
  if (status === 'forbidden' || status === 'unauthorized') return 'live_forbidden';
  if (status === 'too_large') return 'media_too_large';
  return mayComeLater(status) ? 'media_not_loaded' : 'live_not_found';
}
