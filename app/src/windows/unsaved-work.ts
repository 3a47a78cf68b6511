// Lets the main window's page ask about unsaved work before the app quits. Without an answer the app quits anyway.
import { inTime } from '../foundation/in-time.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import { shell } from '../shell/index.ts';
import { showMain } from './main-window.ts';
import { windowQuestion } from './window-question.ts';

export type EndingAnswer = 'heard' | 'end' | 'stay';

const DRAFTS_WITHIN_MS = 2000;

let holdsWork = false;
const ending = windowQuestion<'end' | 'stay'>('end');

export const noteUnsavedWork = (holds: boolean) => void (holdsWork = holds);
export const hearEnding = ending.hear;

/** For "Quit" outside the main window, such as in the tray. The main window first asks about unsaved work. */
export async function quitApp() {
  if (await mayEnd()) shell.app.quit();
}

/** Asks the owner in the main window about unsaved work, if there is any. False if the owner wants to keep it. */
export async function mayEnd(): Promise<boolean> {
  if (!holdsWork) return true;
  showMain();
  return (await askPage({ asks: true })) !== 'stay';
}

/** Lets the page save drafts when the system ends the app. There is no time for questions to the owner. */
export function saveDraftsBeforeEnd(event: { cancel(): void }) {
  if (!holdsWork) return;
  event.cancel();
  void inTime(DRAFTS_WITHIN_MS, askPage({ asks: false })).finally(() => {
    holdsWork = false;
    shell.app.quit();
  });
}

const askPage = (how: { asks: boolean }) => ending.ask(() => tellWindow('app:ending', how));
