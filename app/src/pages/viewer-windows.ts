// Windows for platform pages that have no screen in the app, with the owner's session.
import { inTime } from '../foundation/in-time.ts';
import { apiBase } from '../platform/address.ts';
import { shell, type ShellWindow, type WindowOptions } from '../shell/index.ts';
import { partitions } from './partitions.ts';
import { platformUrl, samePlatform } from './platform-address.ts';
import { plantSession, requireSession } from './session-cookie.ts';
import { openInBrowser, surroundings } from './surroundings.ts';

type ViewerSize = Pick<WindowOptions, 'width' | 'height' | 'minWidth' | 'minHeight'>;

const loadLimitMs = 30_000;
const closeLimitMs = 3000;

const viewers = new Set<ShellWindow>();

/** Opens a platform page in a window. Resolves once the page has loaded. */
export async function openAuthed(route: string | undefined) {
  await openViewer(route, { width: 1200, height: 820 }, (window) => window.show());
}

/** Calls `appear` when the page is ready to be shown. A window whose page fails is closed without being shown. */
export async function openViewer(
  route: string | undefined,
  size: ViewerSize,
  appear: (window: ShellWindow) => void,
): Promise<ShellWindow> {
  const address = platformUrl(route, apiBase());
  requireSession();
  const window = shell.openWindow({ title: 'Zevovozo', ...size, page: { partition: partitions.platform } });
  const { page } = window;
  viewers.add(window);
  window.on('closed', () => viewers.delete(window));
  surroundings.followTextSize(page);
  keepToPlatform(window);
  page.on('gone', () => window.destroy());
  const stop = page.on('document-ready', () => {
    stop();
    if (viewers.has(window)) appear(window);
  });

  try {
    const loading = plantSession(page).then(() => page.load(address));
    const outcome = await inTime(loadLimitMs, loading);
    if (!outcome) throw new Error('Page load timed out. Try again.');
    if (!outcome.loaded) throw new Error(outcome.reason);
    return window;
  } catch (failure) {
    viewers.delete(window);
    window.destroy();
    throw failure;
  }
}

function keepToPlatform({ page }: ShellWindow) {
  page.guard({
    mayNavigate(address) {
      const stays = samePlatform(address, apiBase());
      if (!stays) openInBrowser(address);
      return stays;
    },
    wantsWindow(address) {
      if (!samePlatform(address, apiBase())) return openInBrowser(address);
      const { pathname, search, hash } = new URL(address);
      // the failure is ignored, since no caller could report it
      openAuthed(pathname + search + hash).catch(() => {});
    },
  });
  // files are downloaded in the owner's browser
  page.on('download', ({ address }) => openInBrowser(address));
}

export const closeViewers = () => closeWindows(viewers);

/** Closes the windows. Resolves after some seconds at the latest: a window that hangs can't stop the sign-out. */
export async function closeWindows(windows: Set<ShellWindow>) {
  const closing = [...windows];
  windows.clear();
  await Promise.all(
    closing.map(
      (window) =>
        new Promise<void>((resolve) => {
          window.on('closed', resolve);
          setTimeout(resolve, closeLimitMs).unref();
          window.destroy();
        }),
    ),
  );
}
