// Shows the app's notices outside its windows, by the notification service of the system.
import { popUpsWanted } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { plainLine } from '../shared/plain-line.ts';
import { shell } from '../shell/index.ts';
import { showMain } from './main-window.ts';

/** Title and body may be Markdown. A click shows the main window, then runs `onClick`. */
export function notify(title: string | undefined, body: string | undefined, onClick: () => void) {
  notifyAsWritten(plainLine(title || 'Zevovozo'), plainLine(body), () => {
    showMain();
    onClick();
  });
}

/** Shows a notice with these texts, cut if they are long. Does nothing if the owner has switched notices off. */
export function notifyAsWritten(title: string, body: string, onClick: () => void) {
  if (popUpsWanted())
    void shell.desktop.notices.show({ title: cut(title, 80), body: cut(body, 180), onClick });
}
