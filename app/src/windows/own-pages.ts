import { ownOrigin, ownPageAddress, ownPages, type OwnPage } from '../shared/own-origin.ts';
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
