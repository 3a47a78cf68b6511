// The main process has one page for previews. The page's holder (the tab, or an element that the page was attached to)
// decides where the page lies and hears its events.
import type { PageRect } from '../../../../shared/page-rect.ts';
import type { PreviewState } from '../../../../shared/records/preview.ts';
import { isWebAddress } from '../../../../shared/web-address.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { placedPage } from '../layout/index.ts';
import { sayOfFile } from './file-card.ts';

export interface PageHolder {
  element: HTMLElement;
  radius: number;
  onState(state: PreviewState): void;
  onFailed(url: string): void;
  /** The page started a download. */
  onFile(url: string, name: string): void;
  /** The page was stopped, or has another holder now. */
  onLost(): void;
}

const place = (rect: PageRect) => qv2.previewPlace(rect);
const page = placedPage({ show: place, move: place, hide: () => qv2.previewHide() });

let holder: PageHolder | undefined;
/** True while the main process opens an address. Events that come meanwhile are about the previous address. */
let opening = false;

export const isShown = page.isShown;

export function followPage() {
  const listener = () => (opening ? undefined : holder);
  qv2.onPreviewState((state) => listener()?.onState(state));
  qv2.onPreviewFailed(({ url }) => listener()?.onFailed(url));
  qv2.onPreviewFile(({ url, name }) => {
    // a file that the page has made itself can't be fetched, and is gone when the page ends
    if (isWebAddress(url)) listener()?.onFile(url, name);
    else sayOfFile('preview_file_not_saved', name);
  });
  qv2.onPreviewReplace(page.sendAgain);
}

/** Opens an address in the page, which `next` shows from now on. False if the main process refuses the address. */
export async function openPage(url: string, next: PageHolder): Promise<boolean> {
  handOver(next);
  opening = true;
  const state = await qv2.previewOpen(url).catch(() => undefined);
  if (holder !== next) return state !== undefined;
  opening = false;
  if (!state) {
    stopPage();
    return false;
  }
  page.keepOn(next.element, next.radius);
  next.onState(state);
  return true;
}

/** Ends the page and whatever it plays. */
export function stopPage() {
  if (!holder) return;
  handOver(undefined);
  qv2.previewGo('stop').catch(() => {});
}

function handOver(next: PageHolder | undefined) {
  const last = holder;
  holder = next;
  page.release();
  last?.onLost();
}
