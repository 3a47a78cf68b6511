// Loads the service that captures other web applications (`switching/`) when it is first used. Pauses captures when the
// computer sleeps, and ends them at sign-out and quitting.
import { inTime } from '../foundation/in-time.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import type { CaptureService, CaptureServiceOptions, PauseNotice } from '../switching/index.ts';
import { tm } from '../settings/main-words.ts';
import { mainWindow, showMain } from './main-window.ts';
import { notify } from './notices.ts';

const LONGEST_END_MS = 15_000;

type Surroundings = Pick<CaptureServiceOptions, 'buildFolder' | 'pagesFolder' | 'settings'>;

let surroundings: Surroundings;
let settings: Surroundings['settings'];
let opening: Promise<CaptureService> | undefined;
let service: CaptureService | undefined;

export function prepareCaptures(given: Surroundings) {
  surroundings = given;
}

/** Sets faster settings for captures, in tests. */
export function hurryCaptures(given: Surroundings['settings']) {
  settings = given;
}

export function captures(): Promise<CaptureService> {
  return (opening ??= import('../switching/index.ts').then(
    ({ makeCaptureService }) =>
      (service = makeCaptureService({ settings, ...surroundings, onReturn, onPaused, onReady, theme })),
  ));
}

function onReturn() {
  showMain();
  tellWindow('switching:show');
}

function onPaused(why: PauseNotice) {
  const reason = tm(why === 'full' ? 'err_disk_full' : `notify_capture_${why}`);
  notify(tm('notify_capture'), reason, () => tellWindow('switching:show'));
}

function onReady(application: string) {
  notify(tm('notify_capture_ready'), application, () => tellWindow('switching:show'));
}

async function theme(): Promise<string> {
  const read = mainWindow()?.page.run('document.documentElement.dataset.theme', { asGesture: false });
  return String((await inTime(1000, read?.catch(() => '') ?? Promise.resolve(''))) ?? '');
}

export const isCapturing = () => service?.busy() ?? false;

/** Whether a capture or its window must be closed before the app quits. */
export const holdsCapture = () => isCapturing() || (service?.isOpen() ?? false);

export const endCaptures = async () => service?.disconnect();

/** Ends captures before the app quits, within a limited time, even if a page hangs. */
export const endCapturesInTime = () => inTime(LONGEST_END_MS, endCaptures());

export const pauseForSleep = () =>
  void service?.interrupt('computer_suspended').catch((failure: unknown) => {
    console.error('The capture was not paused for the sleep:', failure);
  });
