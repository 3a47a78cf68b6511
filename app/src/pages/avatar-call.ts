// A live call with an avatar, in a window of its own and without the owner's session. The page may use the camera. The
// permission holds for the platform's whole origin, so the window may never leave this page.
import { shell, type ShellWindow } from '../shell/index.ts';
import { partitions } from './partitions.ts';
import { samePlatform } from './platform-address.ts';
import { openInBrowser, surroundings } from './surroundings.ts';
import { closeWindows } from './viewer-windows.ts';

const calls = new Set<ShellWindow>();
/** Maps the addresses of pages that have loaded to their windows. */
const live = new Map<string, ShellWindow>();

/** Opens a call. Resolves when the page has loaded. If the call is open already, brings its window to the front. */
export async function openAvatarCall(target: string, base: string) {
  const address = liveUrl(target, base);
  const goingOn = live.get(address);
  if (goingOn) return goingOn.show();
  const window = shell.openWindow({
    title: 'Zevovozo',
    width: 980,
    height: 760,
    minWidth: 420,
    minHeight: 480,
    page: { partition: partitions.avatarCall, background: '#111214', mediaFor: new URL(address).origin },
  });
  const { page } = window;
  calls.add(window);
  window.on('closed', () => {
    calls.delete(window);
    if (live.get(address) === window) live.delete(address);
  });
  surroundings.followTextSize(page);
  page.guard({
    mayNavigate: (next) => pageOf(next) === address,
    wantsWindow: (wanted) => /^https:/i.test(wanted) && openInBrowser(wanted),
  });
  window.show();
  const outcome = await page.load(address);
  if (!outcome.loaded) throw new Error(outcome.reason);
  if (calls.has(window)) live.set(address, window);
}

/** Closes all calls at the sign-out, so that no camera stays on. */
export const closeAvatarCalls = () => closeWindows(calls);

/** The address of an avatar's page, from its address or path. Throws for anything else. */
export function liveUrl(target: string, base: string): string {
  const address = URL.canParse(target, base) ? new URL(target, base) : undefined;
  // also compares the protocol: http is only possible if the platform itself runs on this computer
  if (address && samePlatform(address.href, base) && /^\/avatar\/[\w-]{1,100}$/.test(address.pathname))
    return pageOf(address.href);
  throw Object.assign(new Error('not an avatar page'), { status: 403 });
}

/** The address without query and fragment; empty if it is invalid. */
function pageOf(address: string): string {
  if (!URL.canParse(address)) return '';
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}
