// The team at work as the platform's website shows it, in a viewer of which there is only one.
import { businessOfWork } from '../platform/business-scope.ts';
import type { ShellWindow } from '../shell/index.ts';
import { canvasPath, canvasQuery } from './live-team.ts';
import { openViewer } from './viewer-windows.ts';

const size = { width: 1440, height: 900, minWidth: 900, minHeight: 600 };

/** From the first wish until the window closes or fails to come. */
let teamWindow: Promise<ShellWindow> | undefined;

/** Resolves once its page has loaded. One that is open is brought forward. */
export async function openTeam() {
  if (teamWindow) return (await teamWindow).show();
  const forget = () => (teamWindow = undefined);
  teamWindow = openViewer(canvasPath + canvasQuery({ business: businessOfWork() }), size, (window) =>
    window.maximise(),
  );
  teamWindow.then((window) => window.on('closed', forget), forget);
  await teamWindow;
}
