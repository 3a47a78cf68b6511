// The line under the transcript: what is happening now, and how long the agent has been working.
import { $, textOf, type Words } from '../../../shared/element.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { localize } from '../../../words/bound-texts.ts';
import { isChatShown, showPassingNotice } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { everySecond } from './clock.ts';
import { onRunChanged } from './run-state.ts';

/** For how long a temporary message shows, at least and for each of its characters: a long one takes longer to read. */
const asideLasts = { atLeast: 5000, perCharacter: 70 };

let standing: Words = '';
let aside: { words: Words; timer: ReturnType<typeof setTimeout>; next?: Words } | undefined;
let stopTicking: (() => void) | undefined;

export function startActivityLine() {
  onPlace('entered', () => setActivity(''));
  onRunChanged(paintWorking);
}

/** Shows the words until the next call. Empty words hide the line. */
export function setActivity(words: Words) {
  standing = words;
  endAside();
}

/** Shows what the agent is doing. Never replaces "stopping", and waits until a temporary message has been shown. */
export function sayProgress(words: Words) {
  if (state.run.cancelPending || words === standing) return;
  standing = words;
  paint();
}

/** Shows a temporary message for the owner. Once it can have been read, the line returns to what it said before. */
export function sayAside(words: Words) {
  putAside(words);
  // a panel may cover the line, so show a notice over the window too
  if (!isChatShown()) showPassingNotice('aside', { title: words, everywhere: true });
}

function putAside(words: Words) {
  clearTimeout(aside?.timer);
  const lasts = Math.max(asideLasts.atLeast, textOf(words).length * asideLasts.perCharacter);
  aside = { words, timer: setTimeout(nextAside, lasts), next: aside?.next };
  paint();
}

/** Shows a passing message, once the current one was shown. For news that the owner didn't cause just now. */
export function sayAsideInTurn(words: Words) {
  if (aside) aside.next = words;
  else putAside(words);
}

function nextAside() {
  const next = aside?.next;
  endAside();
  if (next) putAside(next);
}

/** The line's lasting text, even while a temporary message is shown in its place. */
export function activityText(): string {
  return textOf(standing);
}

function endAside() {
  clearTimeout(aside?.timer);
  aside = undefined;
  paint();
}

function paint() {
  const words = aside?.words ?? standing;
  localize($('activity-text'), () => textOf(words));
  $('activity').classList.toggle('hidden', !textOf(words));
  $('activity').classList.toggle('aside', aside !== undefined);
  paintWorking();
}

/** Shows how long the agent has been working, counted from when the line first said what it does. */
function paintWorking() {
  const working = state.run.busy && activityText() !== '';
  if (working === Boolean(stopTicking)) return;
  $('activity').classList.toggle('working', working);
  const time = $('activity-time');
  const startedAt = Date.now();
  time.textContent = working ? minutesAndSeconds(0) : '';
  stopTicking?.();
  stopTicking = working
    ? everySecond(() => (time.textContent = minutesAndSeconds(Date.now() - startedAt)))
    : undefined;
}
