// Shows a new picture every second of what the agent sees, and says how current it is.
import './live-view.css';
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { MediaResult } from '../../../../shared/records/media.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { sidePane } from '../../ground/layout/index.ts';
import { everySecond } from '../run/index.ts';
import { makeLiveElements, type LiveElements } from './live-elements.ts';
import { makeBrowserControl } from './browser-control.ts';

type Lane = 'browser' | 'computer';
type Failure = Exclude<MediaResult['status'], 'ok' | 'empty'>;
type Status = 'idle' | 'waiting' | 'live' | 'stale' | 'ended' | Failure;

const LIVE_STALE_MS = 6000;
/** How long a failed takeover is reported: otherwise the next picture's status would replace the report at once. */
const COMPLAINT_MS = 5000;
/** Closing the view, also at a sign-out, waits no longer than this for the owner's control to be given back. */
const GIVE_BACK_MS = 2000;

const LIVE_FAILED: Record<Failure, WordKey> = {
  forbidden: 'live_forbidden',
  unauthorized: 'live_forbidden',
  not_found: 'live_not_found',
  expired: 'live_not_found',
  refused: 'live_not_found',
  too_large: 'live_not_found',
  offline: 'live_offline',
  error: 'live_offline',
  server_error: 'live_offline',
};
const statusWords: Record<Exclude<Status, 'idle'> | 'you_drive', WordKey> = {
  ...LIVE_FAILED,
  waiting: 'live_waiting_frame',
  live: 'live_watching',
  stale: 'live_watching',
  ended: 'live_ended',
  you_drive: 'live_you_drive',
};

const live = {
  agentId: '',
  path: '',
  lane: 'browser' as Lane,
  runId: '',
  /** Grows when the view starts over, ends or closes, so that answers to earlier requests are ignored. */
  epoch: 0,
  status: 'idle' as Status,
  /** When a new picture last came. An answer with the same picture doesn't count. */
  lastOkAt: 0,
  lastData: '',
  pulling: false,
};

/**
 * Maps each agent's id to the calls to the main process for the agent's own business, which work even if the owner has
 * opened another one.
 */
const callsFor = new Map<string, BusinessCalls>();
const control = makeBrowserControl(
  {
    takeover: async (agentId, on) => callsFor.get(agentId)?.browserTakeover(agentId, on),
    input: async (agentId, action) => callsFor.get(agentId)?.browserInput(agentId, action),
  },
  () => void pullLiveFrame(),
);
let built: LiveElements | undefined;
let stopTicking: (() => void) | undefined;
/** Why control couldn't be taken or given back. */
let complaint: { failure: unknown; until: number } | undefined;

const elements = () => (built ??= makeLiveElements(control, { toggleControl, close: closeLiveBrowse }));
const isOver = () => live.status === 'idle' || live.status === 'ended';

export function startLiveView() {
  sidePane.onChange(pullLiveFrame);
}

export function openLiveBrowse(
  agentId: string,
  path: string,
  { lane, runId }: { lane: Lane; runId: string },
) {
  if (!path) return;
  callsFor.set(agentId, qv2OfOpenBusiness());
  const sameSource = agentId === live.agentId && path === live.path && lane === live.lane;
  const otherRun = runId && live.runId && runId !== live.runId;
  if (!sameSource || otherRun || isOver()) {
    enter('waiting');
    forgetPicture();
  }
  // gives the browser back to the agent, because the computer view has no button for that
  if (lane !== live.lane) void control.release();
  Object.assign(live, { agentId, path, lane, runId: runId || live.runId });
  stopTicking ??= everySecond(pullLiveFrame);
  paintLiveStatus();
  setShown(true);
  void pullLiveFrame();
}

/** Ends the live view. The last picture stays, and so does the owner's control of the browser. */
export function endLiveBrowse() {
  if (!live.path) return;
  enter('ended');
  paintLiveStatus();
}

export async function closeLiveBrowse() {
  if (!live.path) return;
  const epoch = enter('idle');
  Object.assign(live, { agentId: '', path: '', runId: '' });
  await Promise.race([control.release(), new Promise((resolve) => setTimeout(resolve, GIVE_BACK_MS))]);
  if (epoch !== live.epoch) return;
  setShown(false);
  forgetPicture();
}

function enter(status: 'waiting' | 'ended' | 'idle'): number {
  stopTicking?.();
  stopTicking = complaint = undefined;
  Object.assign(live, { status, pulling: false });
  return ++live.epoch;
}

function forgetPicture() {
  Object.assign(live, { lastData: '', lastOkAt: 0 });
  elements().frame.removeAttribute('src');
}

/**
 * Shows or hides the view. Its tab in the column beside the conversation comes to the front only when the view appears:
 * later the owner may choose another tab.
 */
function setShown(shown: boolean) {
  const { view } = elements();
  if (view.classList.contains('hidden') !== shown) return;
  view.classList.toggle('hidden', !shown);
  sidePane.adoptLive(view);
}

async function pullLiveFrame() {
  if (isOver() || live.pulling || document.hidden || !sidePane.shows('browser')) return;
  const { agentId, epoch, path } = live;
  live.pulling = true;
  const { status, data_url } = await callsFor
    .get(agentId)!
    .mediaFetch(path, epoch)
    .catch(() => ({ status: 'offline' as const, data_url: '' }));
  if (epoch !== live.epoch) return;
  live.pulling = false;

  if (status === 'ok' && data_url !== live.lastData) {
    Object.assign(live, { lastData: data_url, lastOkAt: Date.now() });
    elements().frame.src = data_url;
  }
  const isOld = live.lastOkAt > 0 && Date.now() - live.lastOkAt > LIVE_STALE_MS;
  if (status === 'ok') live.status = isOld ? 'stale' : 'live';
  else if (status !== 'empty') live.status = status;
  else if (isOld) live.status = 'stale';
  paintLiveStatus();
}

async function toggleControl() {
  if (!live.agentId) return;
  const { epoch } = live;
  const hasWaited = ownerWaits();
  complaint = undefined;
  try {
    await control.setTakeover(live.agentId, !control.isHeld());
  } catch (failure) {
    if (epoch === live.epoch) complaint = { failure, until: Date.now() + COMPLAINT_MS };
  }
  paintLiveStatus();
  // the focus doesn't move while the owner writes a message: the rest of it would be typed into the agent's page
  if (hasWaited() && control.isHeld() && !complaint) elements().keys.focus();
}

function paintLiveStatus() {
  if (live.status === 'idle') return;
  const { view, lane, status, age, takeover, note, keys } = elements();
  const held = control.isHeld();
  const shown = held ? 'you_drive' : live.status;
  const failed = shown in LIVE_FAILED;
  const word = () => t(statusWords[shown]);
  const standing = complaint && complaint.until > Date.now() ? complaint : undefined;
  const seconds = Math.round((Date.now() - live.lastOkAt) / 1000);

  view.dataset.status = shown;
  view.classList.toggle('stale', shown === 'stale');
  view.classList.toggle('failed', failed);
  view.classList.toggle('has-wheel', held);
  say(lane, () => t(`live_lane_${live.lane}`));
  say(status, standing ? () => friendlyError(standing.failure) : word);
  status.classList.toggle('failure', Boolean(standing));
  say(age, shown === 'stale' && (() => tf('live_stale', { s: seconds })));
  say(note, (failed || shown === 'waiting' || (shown === 'ended' && !live.lastData)) && word);
  say(takeover, live.lane === 'browser' && (() => t(held ? 'give_back_wheel' : 'take_wheel')));
  takeover.classList.toggle('primary', held);
  keys.classList.toggle('hidden', !held);
  if (!held) keys.value = '';
}

/** Writes words into the element, or hides it. Unchanged words stay, or a screen reader would repeat them. */
function say(element: HTMLElement, words: false | (() => string)) {
  element.classList.toggle('hidden', !words);
  if (!words) element.replaceChildren();
  else if (element.textContent !== words()) localize(element, words);
}
