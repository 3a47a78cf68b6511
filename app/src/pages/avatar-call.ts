// A live call with an avatar: its public page in a window of its own, never signed in. It is the one page of the
// platform that gets the camera. The grant goes with the window and names only an origin, so the window never leaves
// its page.
import { shell, type ShellWindow } from '../shell/index.ts';
import { partitions } from './partitions.ts';
import { samePlatform } from './platform-address.ts';
import { openInBrowser, surroundings } from './surroundings.ts';
import { closeWindows } from './viewer-windows.ts';

const calls = new Set<ShellWindow>();
/** Those whose page has come, by its address. */
const live = new Map<string, ShellWindow>();

/** Resolves once the page has loaded; a call that goes on comes to the front instead. A window whose page fails stays until the owner closes it. */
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

/** No camera stays on for an owner who has left. */
export const closeAvatarCalls = () => closeWindows(calls);

/** The avatar's page for its address or its path. Throws for anything else. */
export function liveUrl(target: string, base: string): string {
  const address = URL.canParse(target, base) ? new URL(target, base) : undefined;
  // only a platform on this computer can be one without https
  if (address && samePlatform(address.href, base) && /^\/avatar\/[\w-]{1,100}$/.test(address.pathname))
    return pageOf(address.href);
  throw Object.assign(new Error('not an avatar page'), { status: 403 });
}

/** Without query and fragment. */
function pageOf(address: string): string {
  if (!URL.canParse(address)) return '';
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}
