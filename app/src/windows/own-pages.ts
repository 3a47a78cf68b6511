import { defaultPlatform } from '../platform/address.ts';
import { LIVE_PATH } from '../screen-bridges/voice.ts';
import { ownOrigin, ownPageAddress, ownPages, teamOrigin, type OwnPage } from '../shared/own-origin.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { shell, type ShellPage } from '../shell/index.ts';

/**
 * The app's own page at this address, if any. Used to decide where pages may go and which pages may call the main
 * process.
 */
export function ownPageAt(address: string): OwnPage | undefined {
  const [bare] = address.split(/[?#]/);
  return ownPages.find((page) => ownPageAddress(page) === bare);
}

/** Keeps a page within the app's own pages. Other web addresses open in the owner's browser. */
export function keepToOwnPages(page: ShellPage) {
  page.guard({
    mayNavigate(address) {
      const isOwn = ownPageAt(address) !== undefined;
      if (!isOwn) openOutside(address);
      return isOwn;
    },
    wantsWindow: openOutside,
  });
}

function openOutside(address: string) {
  if (!isWebAddress(address) || address.startsWith(`${ownOrigin}/`)) return;
  shell.desktop
    .openAddress(address)
    .catch((error: unknown) => console.error(`${address} was not opened:`, error));
}

/**
 * Headers that limit what the app's own pages may load: files of the app itself, pictures and media from the web, and
 * the socket for live conversations. The socket may have any host, since that depends on the platform.
 */
export function ownPageHeaders() {
  // a platform on this computer may send its pictures by http
  const { protocol, origin } = new URL(defaultPlatform());
  const media = `'self' data: blob: https: ${teamOrigin} ${protocol === 'http:' ? origin : ''}`;
  const live = ['wss://*:*', 'ws://localhost:*', 'ws://127.0.0.1:*']
    .map((host) => host + LIVE_PATH)
    .join(' ');
  return {
    'content-security-policy': `default-src 'self'; connect-src 'self' ${live}; img-src ${media}; media-src ${media}; style-src 'self' 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
    'x-content-type-options': 'nosniff',
  };
}
