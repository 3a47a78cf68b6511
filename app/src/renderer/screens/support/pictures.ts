// The pictures attached to a suggestion, until it is sent.
import { button } from '../../shared/element.ts';
import { fixed, inUnit } from '../../words/figures.ts';
import { readDataUrl } from '../../shared/page-files.ts';
import { fill, h, type ScreenContext } from '../host/index.ts';
import { status, statusLine } from '../kits/account/index.ts';
import { t } from './words.ts';

const MAX_ATTACHMENTS = 5;
const MEBIBYTE = 1024 * 1024;
const MAX_BYTES = 5 * MEBIBYTE;
const IMAGE_EXT = /\.(png|jpe?g|gif|webp|bmp|svg)$/i;

interface Picture {
  name: string;
  type: string;
  size: number;
  data_url: string;
}

export function pictureChoice(ctx: ScreenContext) {
  const line = statusLine();
  const cards = h('ul.support-pictures');
  const add = button('', t('feature.attachments.add'), async () =>
    take(await ctx.chooseFiles({ accept: 'image/*', multiple: true })),
  );
  const node = h(
    '.field',
    { role: 'group', ariaLabel: t('feature.attachments.label') },
    h('span', t('feature.attachments.label')),
    h('.ns-row', add, h('span.ns-faint', t('feature.attachments.hint'))),
    line,
    cards,
  );
  /** The chosen pictures, which are kept when the screen is left. */
  const chosen = ctx.begun<{ pictures: Picture[] }>('pictures', { pictures: [] });

  async function take(files: File[]) {
    status(line);
    if (!files.length) return;
    const room = MAX_ATTACHMENTS - chosen.pictures.length;
    if (room <= 0) return status(line, t('feature.attachments.maxCount'), 'error');
    for (const file of files.slice(0, room)) {
      const why = whyRefused(file);
      if (why) status(line, why, 'error');
      else await read(file);
    }
    chosen.pictures = chosen.pictures.slice(0, MAX_ATTACHMENTS);
    if (!ctx.signal.aborted) paint();
  }

  async function read(file: File) {
    try {
      const type = file.type || 'application/octet-stream';
      chosen.pictures.push({ name: file.name, type, size: file.size, data_url: await readDataUrl(file) });
    } catch {
      status(line, t('feature.attachments.readError'), 'error');
    }
  }

  function paint() {
    fill(cards, chosen.pictures.map(pictureCard));
  }

  function pictureCard(picture: Picture) {
    const remove = button('tiny-btn', t('feature.attachments.remove'), () => {
      chosen.pictures = chosen.pictures.filter((one) => one !== picture);
      paint();
      add.focus();
    });
    return h(
      'li.ns-card',
      h('img', { src: picture.data_url, alt: t('feature.attachments.previewAlt') }),
      h('p.ns-faint', h('bdi', { 'data-row-name': '' }, picture.name), ` · ${sizeWords(picture.size)}`),
      remove,
    );
  }

  paint();
  return {
    node,
    all: () => [...chosen.pictures],
    remove(sent: Picture[]) {
      chosen.pictures = chosen.pictures.filter((one) => !sent.includes(one));
      status(line);
      paint();
    },
  };
}

export function whyRefused({ name, type, size }: Pick<File, 'name' | 'type' | 'size'>): string {
  if (!type.startsWith('image/') && !IMAGE_EXT.test(name)) return t('feature.attachments.imageOnly');
  return size > MAX_BYTES ? t('feature.attachments.tooLarge', { name }) : '';
}

export function sizeWords(bytes: number): string {
  if (bytes < 1024) return inUnit(bytes, 'B');
  return bytes < MEBIBYTE ? inUnit(fixed(bytes / 1024, 1), 'KB') : inUnit(fixed(bytes / MEBIBYTE, 1), 'MB');
}
