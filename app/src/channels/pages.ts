/** Web pages: the preview beside the conversation, small pictures of pages, and windows for platform pages. */
import { textOrJson } from '../foundation/outside-values.ts';
import { pagePicture } from '../pages/page-pictures.ts';
import { goInPreview, hidePreview, openPreview, placePreview } from '../pages/preview.ts';
import { openAuthed } from '../pages/viewer-windows.ts';
import { scaledRect, type PageRect } from '../shared/page-rect.ts';
import { zoomFactor } from '../windows/text-size.ts';
import { answer } from './registry.ts';

export function registerPageChannels() {
  answer('preview:open', (address) => openPreview(textOrJson(address)));
  answer('preview:place', (rect) => placePreview(inWindowPixels(rect)));
  answer('preview:hide', hidePreview);
  answer('preview:go', goInPreview);
  answer('preview:thumb', (address, age) => pagePicture(textOrJson(address), age));

  answer('web:open-authed', async (route) => {
    await openAuthed(route);
    return true;
  });
}

export const inWindowPixels = (rect?: PageRect) => rect && scaledRect(rect, zoomFactor());
