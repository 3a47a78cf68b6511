// The line under the text. It takes no room while it says nothing.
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

/** A failure that came after the bar had gone stays for its next showing. */
export function clearWhatWasSeen() {
  if (!isUnseenFailure) sayNothing();
  isUnseenFailure = false;
}
