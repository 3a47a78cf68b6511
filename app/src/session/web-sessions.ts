/** Closes all web pages and removes their sign-ins, pictures and history. */
import { closeAvatarCalls } from '../pages/avatar-call.ts';
import { forgetPictures } from '../pages/page-pictures.ts';
import { clearPartitions } from '../pages/partitions.ts';
import { resetPlacedPages } from '../pages/placed-pages.ts';
import { resetPreview } from '../pages/preview.ts';
import { closeViewers } from '../pages/viewer-windows.ts';
import { apiBase } from '../platform/address.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { ownPartition, shell } from '../shell/index.ts';

/** Closes all web pages and removes what they have stored. If a removal fails, the others still run. */
export async function clearWebSessions() {
  // the pages are closed first, since open pages could store something again
  resetPreview();
  resetPlacedPages();
  forgetPictures();
  await Promise.all([closeViewers(), closeAvatarCalls()]);
  const pages = shell.partition(ownPartition);
  const { origin } = new URL(apiBase());
  await Promise.allSettled([
    pages.removeCookie(origin, SESSION_COOKIE),
    pages.clear(origin),
    clearPartitions(),
    Promise.resolve().then(shell.forgetHistory),
  ]);
}
