// Loads an app's picture once, when its card comes near the visible part of the panel.
import { h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';

export function watchPictures(panel: HTMLElement) {
  const appOf = new WeakMap<Element, string>();
  const watcher = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        const appId = appOf.get(target);
        if (!isIntersecting || !appId) continue;
        appOf.delete(target);
        watcher.unobserve(target);
        void showPicture(target, appId);
      }
    },
    { root: panel, rootMargin: '160px' },
  );
  return {
    watch(area: HTMLElement, appId: string) {
      appOf.set(area, appId);
      watcher.observe(area);
    },
    stop: () => watcher.disconnect(),
  };
}

/** If there is no picture, the card keeps its icon and name. */
async function showPicture(area: Element, appId: string) {
  const answer = await qv2OfOpenBusiness()
    .appThumbnail(appId)
    .catch(() => undefined);
  if (answer?.status !== 'ok') return;
  const picture = h('img', { alt: '', src: answer.data_url, decoding: 'async' });
  picture.draggable = false;
  picture.onerror = () => picture.remove();
  area.lastElementChild?.before(picture);
}
