// The owner's own photos, each of which becomes a slide.
import { h } from '../../../host/index.ts';
import { button, input, toggle } from '../elements.ts';
import { pickFiles } from '../files.ts';
import { rowsById, type LiveRow } from '../../../../shared/rows-by-id.ts';
import type { Maker } from './maker.ts';
import { LARGEST_PHOTO, smallerPicture } from './photos.ts';
import type { Photo } from './records.ts';
import { photoLimit } from './vocabulary.ts';
import { t } from './words.ts';

export function photoCard(maker: Maker) {
  const { state } = maker;

  async function add() {
    const files = await pickFiles('image/*', true);
    const { brief } = state;
    const format =
      !brief.photos.length && brief.outputFormat === 'tiktok' ? 'ig_portrait' : brief.outputFormat;
    const taken = files.slice(0, Math.max(0, photoLimit(format) - brief.photos.length));
    if (!taken.length) return;
    if (taken.some(({ size }) => size > LARGEST_PHOTO)) return maker.say(t('cr_gr_ss_err_img'));
    state.isTakingPhotos = true;
    maker.say('');
    const made: Photo[] = [];
    for (const file of taken) {
      const src = await smallerPicture(file);
      if (src) made.push({ id: `uimg_${crypto.randomUUID()}`, src, name: file.name, text: '', subtext: '' });
    }
    state.isTakingPhotos = false;
    if (made.length)
      Object.assign(state.brief, { outputFormat: format, photos: [...state.brief.photos, ...made] });
    maker.paint();
  }

  function move(id: string, step: number) {
    const photos = [...state.brief.photos];
    const at = photos.findIndex((photo) => photo.id === id);
    const [moved] = photos.splice(at, 1);
    photos.splice(at + step, 0, moved!);
    state.brief.photos = photos;
    maker.paint();
  }

  function row(first: Photo): LiveRow<Photo> {
    let photo = first;
    const number = h('span.ns-faint');
    const name = h('span.ns-grow', { dir: 'auto', 'data-row-name': '' }, first.name);
    const text = input({
      class: 'ns-grow',
      maxLength: 300,
      value: first.text,
      placeholder: t('w:carousel.userImages.textPlaceholder'),
      ariaLabel: t('w:carousel.userImages.textPlaceholder'),
      oninput: () => void (photo.text = text.value),
    });
    const up = button('↑', () => move(photo.id, -1), {
      small: true,
      title: t('w:carousel.userImages.moveUp'),
    });
    const down = button('↓', () => move(photo.id, 1), {
      small: true,
      title: t('w:carousel.userImages.moveDown'),
    });
    up.ariaLabel = t('w:carousel.userImages.moveUp');
    down.ariaLabel = t('w:carousel.userImages.moveDown');
    function remove() {
      state.brief.photos = state.brief.photos.filter(({ id }) => id !== photo.id);
      maker.paint();
    }
    return {
      row: h(
        'li.ss-photo',
        { tabIndex: -1 },
        number,
        h('img.ss-thumb', { src: first.src, alt: '' }),
        name,
        text,
        up,
        down,
        button('', remove, { icon: 'close', small: true, title: t('w:common.remove') }),
      ),
      update(next) {
        photo = next;
        const { photos, aiWritesText } = state.brief;
        const at = photos.indexOf(next);
        number.textContent = String(at + 1);
        name.hidden = !aiWritesText;
        text.hidden = aiWritesText;
        up.disabled = at === 0;
        down.disabled = at === photos.length - 1;
      },
    };
  }

  const count = h('span.ns-badge');
  const hint = h('p.ns-faint');
  const addMore = button(t('w:carousel.userImages.add'), add, { kind: 'plain', icon: 'image', small: true });
  const clear = button('', () => ((state.brief.photos = []), maker.paint()), {
    icon: 'trash',
    small: true,
    title: t('w:carousel.userImages.clear'),
  });
  const writes = toggle(
    true,
    (isOn) => {
      state.brief.aiWritesText = isOn;
      maker.paint();
    },
    t('w:carousel.userImages.aiWrites'),
  );
  const writesRow = h(
    '.ns-row',
    h(
      '.ns-grow',
      t('w:carousel.userImages.aiWrites'),
      h('p.ns-faint', t('w:carousel.userImages.aiWritesHint')),
    ),
    writes,
  );
  const list = h('ol.ss-photos');
  const rows = rowsById(list, row, addMore);

  return {
    node: h(
      '.ns-card.ns-stack',
      h('.ns-row', h('h4', t('w:carousel.userImages.title')), count, addMore, clear),
      hint,
      writesRow,
      list,
    ),
    update() {
      const { photos, outputFormat, aiWritesText } = state.brief;
      count.textContent = `${photos.length}/${photoLimit(outputFormat)}`;
      for (const part of [count, clear, writesRow, list]) part.hidden = !photos.length;
      hint.textContent = t(photos.length ? 'w:carousel.userImages.modeNote' : 'w:carousel.userImages.hint');
      addMore.disabled = state.isTakingPhotos;
      writes.querySelector('input')!.checked = aiWritesText;
      rows.show(photos);
      rows.updateShown(photos);
    },
  };
}
