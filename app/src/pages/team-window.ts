// The live team's page of the platform's website, in a window of its own.
import { businessOfWork } from '../platform/business-scope.ts';
import type { ShellWindow } from '../shell/index.ts';
import { canvasPath, canvasQuery } from './live-team.ts';
import { openViewer } from './viewer-windows.ts';

const size = { width: 1440, height: 900, minWidth: 900, minHeight: 600 };

/** The window, while it is open or loading. */
let teamWindow: Promise<ShellWindow> | undefined;

/** Opens the live team. Resolves when the page has loaded. If the window is open already, brings it to the front. */
export async function openTeam() {
  if (teamWindow) return (await teamWindow).show();
  const forget = () => (teamWindow = undefined);
  teamWindow = openViewer(canvasPath + canvasQuery({ business: businessOfWork() }), size, (window) =>
    window.maximise(),
  );
  teamWindow.then((window) => window.on('closed', forget), forget);
  await teamWindow;
}
