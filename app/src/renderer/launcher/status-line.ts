// The status line under the text field, which takes no room while it is empty.
import { $ } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';

let isUnseenFailure = false;

export function say(words: () => string, tone: '' | 'bad' = '') {
  localize($('launcher-status'), words).className = tone;
  isUnseenFailure = tone === 'bad' && !document.hasFocus();
}

export function sayNothing() {
  $('launcher-status').replaceChildren();
  isUnseenFailure = false;
}

/** Clears the status line, but not a failure that came while the launcher was closed: nobody has seen it yet. */
export function clearWhatWasSeen() {
  if (!isUnseenFailure) sayNothing();
  isUnseenFailure = false;
}
