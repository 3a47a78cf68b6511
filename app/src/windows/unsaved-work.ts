// The app ends only once the owner has let go of what the window's editors hold. The page asks; it holds nothing up
// when it doesn't answer.
import { inTime } from '../foundation/in-time.ts';
import { tellWindow } from '../foundation/event-hub.ts';
import { shell } from '../shell/index.ts';
import { mainWindow, showMain } from './main-window.ts';

export type EndingAnswer = 'heard' | 'end' | 'stay';

const HEARD_WITHIN_MS = 3000;
const DRAFTS_WITHIN_MS = 2000;

let holdsWork = false;
let hear: (answer: EndingAnswer) => void = () => {};

export const noteUnsavedWork = (holds: boolean) => void (holdsWork = holds);
export const hearEnding = (answer: EndingAnswer) => hear(answer);

/** "Quit" where the window isn't looked at, such as in the tray. */
export async function quitApp() {
  if (!holdsWork) return shell.app.quit();
  showMain();
  if ((await askPage({ asks: true })) !== 'stay') shell.app.quit();
}

/** The system ends the app: nobody is asked, and drafts are saved while there is time. */
export function saveDraftsBeforeEnd(event: { cancel(): void }) {
  if (!holdsWork) return;
  event.cancel();
  void inTime(DRAFTS_WITHIN_MS, askPage({ asks: false })).finally(() => {
    holdsWork = false;
    shell.app.quit();
  });
}

function askPage(how: { asks: boolean }): Promise<EndingAnswer> {
  return new Promise((resolve) => {
    const silent = setTimeout(resolve, HEARD_WITHIN_MS, 'end');
    const stop = mainWindow()?.page.on('gone', () => resolve('end'));
    hear = (answer) => {
      clearTimeout(silent);
      if (answer === 'heard') return;
      stop?.();
      resolve(answer);
    };
    tellWindow('app:ending', how);
  });
}
