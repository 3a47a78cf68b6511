// Loads an app's picture once, when its card comes near the visible part of the panel.
import { h } from '../../../shared/h.ts';
import { whenNear } from '../../../shared/when-near.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';

export function appPictures() {
  const areas = whenNear('160px');
  return {
    watch: (area: HTMLElement, appId: string) => areas.watch(area, () => showPicture(area, appId)),
    stop: areas.forgetAll,
  };
}

/** Shows the app's picture on its card. If there is no picture, the card keeps its icon and name. */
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
