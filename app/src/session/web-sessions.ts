/** What an owner leaves with the pages: those that are open, their pictures, and the sign-ins to the platform and to other sites. */
import { closeAvatarCalls } from '../pages/avatar-call.ts';
import { forgetPictures } from '../pages/page-pictures.ts';
import { clearPartitions } from '../pages/partitions.ts';
import { resetPlacedPages } from '../pages/placed-pages.ts';
import { resetPreview } from '../pages/preview.ts';
import { closeViewers } from '../pages/viewer-windows.ts';
import { apiBase } from '../platform/address.ts';
import { SESSION_COOKIE } from '../platform/request.ts';
import { ownPartition, shell } from '../shell/index.ts';

/** One step that fails doesn't stop the others. */
export async function clearWebSessions() {
  // first, or they would write again; a viewer may have been opened while the platform was being told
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
