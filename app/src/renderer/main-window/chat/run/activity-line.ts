// The line under the transcript: what happens now and, while the agent works, for how long.
import { $, textOf, type Words } from '../../../shared/element.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { localize } from '../../../words/bound-texts.ts';
import { isChatShown, showPassingNotice } from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { everySecond } from './clock.ts';
import { onRunChanged } from './run-state.ts';

const asideLasts = 5000;

let standing: Words = '';
let aside: { words: Words; timer: ReturnType<typeof setTimeout>; next?: Words } | undefined;
let stopTicking: (() => void) | undefined;

export function startActivityLine() {
  onPlace('entered', () => setActivity(''));
  onRunChanged(paintWorking);
}

/** The words stay until the next call; empty ones hide the line. */
export function setActivity(words: Words) {
  standing = words;
  endAside();
}

/** What the agent does now. It never replaces the words that say the run is stopping, nor cuts an aside short. */
export function sayProgress(words: Words) {
  if (state.run.cancelPending || words === standing) return;
  standing = words;
  paint();
}

/** For what the owner did or must know meanwhile: after a moment the line goes back to what it said before. */
export function sayAside(words: Words) {
  putAside(words);
  // a panel covers the line, and the side bar and the side pane stay in use beside it
  if (!isChatShown()) showPassingNotice('aside', { title: words, everywhere: true });
}

function putAside(words: Words) {
  clearTimeout(aside?.timer);
  aside = { words, timer: setTimeout(nextAside, asideLasts), next: aside?.next };
  paint();
}

/** For what comes unasked: it lets the answer to something the owner just did be read first. */
export function sayAsideInTurn(words: Words) {
  if (aside) aside.next = words;
  else putAside(words);
}

function nextAside() {
  const next = aside?.next;
  endAside();
  if (next) putAside(next);
}

/** The words that stand, whatever is said aside just now. */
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
  paintWorking();
}

/** The clock counts from the moment the line got words while the agent works. */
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
