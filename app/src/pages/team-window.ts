// The live team's page of the platform's website, in a window of its own.
import { businessOfWork } from '../platform/business-scope.ts';
import type { ShellWindow } from '../shell/index.ts';
import { canvasPath, canvasQuery } from './live-team.ts';
import { openViewer } from './viewer-windows.ts';

const size = { width: 1440, height: 900, minWidth: 900, minHeight: 600 };

/** Maps businesses to their windows, while these are open or loading. */
const teamWindows = new Map<string, Promise<ShellWindow>>();

/** Opens the live team of the business. Resolves when the page has loaded. An open window comes to the front. */
export async function openTeam() {
  const business = businessOfWork();
  const open = teamWindows.get(business);
  if (open) return (await open).show();
  const forget = () => void teamWindows.delete(business);
  const opening = openViewer(canvasPath + canvasQuery({ business }), size, (window) => window.maximise());
  teamWindows.set(business, opening);
  opening.then((window) => window.on('closed', forget), forget);
  await opening;
}
