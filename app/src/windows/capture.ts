// The capture of another application, whose room is read at its first use, and what must end it: sleep, a sign-out, quitting.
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

/** Laid over those of every capture. */
export function hurryCaptures(given: Surroundings['settings']) {
  settings = given;
}

export function captures(): Promise<CaptureService> {
  return (opening ??= import('../switching/index.ts').then(
    ({ makeCaptureService }) =>
      (service = makeCaptureService({ settings, ...surroundings, onReturn, onPaused, theme })),
  ));
}

function onReturn() {
  showMain();
  tellWindow('switching:show');
}

function onPaused(why: PauseNotice) {
  notify(tm('notify_capture'), tm(`notify_capture_${why}`), () => tellWindow('switching:show'));
}

async function theme(): Promise<string> {
  const read = mainWindow()?.page.run('document.documentElement.dataset.theme', { asGesture: false });
  return String((await inTime(1000, read?.catch(() => '') ?? Promise.resolve(''))) ?? '');
}

export const isCapturing = () => service?.busy() ?? false;

/** Whether there is anything that has to end before the app does. */
export const holdsCapture = () => isCapturing() || (service?.isOpen() ?? false);

export const endCaptures = async () => service?.disconnect();

/** A page that hangs doesn't keep the app from ending: its barrier holds to the end. */
export const endCapturesInTime = () => inTime(LONGEST_END_MS, endCaptures());

export const pauseForSleep = () =>
  void service?.interrupt('computer_suspended').catch((failure: unknown) => {
    console.error('The capture was not paused for the sleep:', failure);
  });
