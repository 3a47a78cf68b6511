import { defaultPlatform } from '../platform/address.ts';
import { LIVE_PATH } from '../screen-bridges/voice.ts';
import { ownOrigin, ownPageAddress, ownPages, teamOrigin, type OwnPage } from '../shared/own-origin.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { shell, type ShellPage } from '../shell/index.ts';

/** Which of the app's own pages stands at this address. Navigation and senders of messages are judged by it alone. */
export function ownPageAt(address: string): OwnPage | undefined {
  const [bare] = address.split(/[?#]/);
  return ownPages.find((page) => ownPageAddress(page) === bare);
}

/** An own page keeps to the own pages; every other web address opens in the owner's browser. */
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
 * An own page runs and loads only what the app itself serves. Pictures and media may come from the web, and the Core's
 * live conversation is a socket to whichever platform the owner signs in to.
 */
export function ownPageHeaders() {
  // a platform on this computer speaks plain http, and its pictures are wanted all the same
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
