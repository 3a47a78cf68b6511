// Pictures of the pages that agents build. They are requested seldom, since the main process takes only one at a time.
import { qv2 } from '../../../shared/qv2.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { drawingOfWork } from '../board/work-drawings.ts';
import type { CoreNews } from '../news.ts';
import type { Products } from './products.ts';

const SCAN_MS = 4000;
const LIVE_MS = 40_000;
const AFTER_MS = 10 * 60_000;
const AFTER_NONE_MS = 60_000;

export type PagePictures = ReturnType<typeof pagePictures>;

export function pagePictures(
  ctx: ScreenContext,
  root: HTMLElement,
  { pageNames }: Pick<Products, 'pageNames'>,
  { changed }: CoreNews,
) {
  const shots = new Map<string, string>();
  /** The addresses of pages of which no picture could be taken so far. */
  const blank = new Set<string>();
  const due = new WeakMap<HTMLElement, number>();
  const asking = new WeakSet<HTMLElement>();

  async function shoot(view: HTMLElement) {
    const { page = '' } = view.dataset;
    if (!page || !view.isConnected || asking.has(view) || Date.now() < (due.get(view) ?? 0)) return;
    const isLive = view.closest('[data-state=working]') !== null;
    asking.add(view);
    const picture = await qv2.pageThumb(page, isLive ? LIVE_MS : AFTER_MS).catch(() => null);
    asking.delete(view);
    if (ctx.signal.aborted) return;
    due.set(view, Date.now() + (isLive ? LIVE_MS : picture ? AFTER_MS : AFTER_NONE_MS));
    if (!picture) {
      if (!isLive && !shots.has(page)) blank.add(page);
      return;
    }
    const isFirst = !shots.has(page);
    shots.set(page, picture.src);
    const title = (picture.title ?? '').trim();
    const isName = title && !/^(https?:\/\/|[\w.-]+[.][a-z]{2,}\/)/i.test(title);
    if (isName) pageNames.set(page, title);
    if (isName || isFirst) changed.tell();
    paint(view, picture.src);
  }

  function paint(view: HTMLElement, src: string) {
    const picture = view.querySelector('img');
    if (!picture || picture.src === src) return;
    picture.src = src;
    picture.hidden = false;
    view.classList.add('has-picture');
  }

  ctx.every(
    SCAN_MS,
    () => root.querySelectorAll<HTMLElement>('[data-page]').forEach((view) => void shoot(view)),
    { whileHidden: true },
  );

  return {
    /** The picture of a page, or a drawing until there is one. */
    view(address: string) {
      const view = h(
        'div.core-page',
        { dataset: { page: address } },
        drawingOfWork('site'),
        h('img', { alt: '', hidden: true }),
      );
      const src = shots.get(address);
      if (src) paint(view, src);
      ctx.later(30, () => shoot(view));
      return view;
    },
    last: (address: string) => shots.get(address),
    isBlank: (address: string) => blank.has(address),
    forgetBlank: () => blank.clear(),
  };
}
