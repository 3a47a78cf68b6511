// Draws a result small enough for a tile: a picture, a playing film, the opening of a document, a page as it looks now.
import { md } from '../../../shared/screen-markdown/md.ts';
import { h, type ScreenContext } from '../../host/index.ts';
import { drawingOfWork } from '../board/work-drawings.ts';
import type { CoreNews } from '../news.ts';
import type { PagePictures } from './page-pictures.ts';
import { isSoundProduct, type Product, type Products } from './products.ts';

/** Width divided by height. A picture within these limits fills the tile; any other is shown whole. */
const FILLS = { from: 1.25, to: 2.1 };

interface Deps {
  ctx: ScreenContext;
  products: Products;
  pages: PagePictures;
  /** Draws a result that is part of a business system, such as its posts. Returns undefined for any other result. */
  ofSystem(product: Product, isSmall: boolean): HTMLElement | undefined;
}

export type SmallViews = ReturnType<typeof smallViews>;

export function smallViews({ ctx, products, pages, ofSystem }: Deps, { changed, wanted }: CoreNews) {
  const source = (url: string) => ctx.media(products.site.path(url));
  const die = (url: string) => () => {
    products.died(url);
    changed.tell(); // another result replaces the one that can't be loaded
  };

  function picture(url: string) {
    const image = h('img', { alt: '', src: source(url), onerror: die(url) });
    const view = h('div.core-picture', h('img.core-backdrop', { alt: '', src: source(url) }), image);
    image.onload = () => {
      const shape = image.naturalWidth / image.naturalHeight;
      view.classList.toggle('whole', !(shape > FILLS.from && shape < FILLS.to));
    };
    return view;
  }

  function film({ url, poster }: Product) {
    const video = h('video', { src: source(url), muted: true, playsInline: true, onerror: die(url) });
    loopWithoutOpening(video);
    return h('div.core-film', poster ? h('img', { alt: '', src: source(poster) }) : null, video);
  }

  function reel({ reel: pictures = [] }: Product) {
    const view = h('div.core-reel');
    for (const url of pictures)
      view.append(
        h('img', { alt: '', src: source(url), onerror: ({ target }) => (target as Element).remove() }),
      );
    return view;
  }

  function paper(text: string) {
    const page = h('div.core-paper', md(text));
    // links open in this screen's large view, not in the browser
    page.addEventListener(
      'click',
      (event) => {
        const link = (event.target as Element).closest('a');
        if (!link) return;
        event.preventDefault();
        event.stopPropagation();
        wanted.tell({ of: 'link', address: link.href, from: link });
      },
      { capture: true },
    );
    return page;
  }

  function make(product: Product): HTMLElement {
    const { type, url, title, text = '' } = product;
    const own = ofSystem(product, true);
    if (own) return own;
    if (type === 'reel') return reel(product);
    if (type === 'image') return picture(url);
    if (type === 'video') return film(product);
    if (type === 'doc')
      return ctx.window.previewPane.docView(products.site.path(url), { title, small: true });
    if (type === 'text') return paper(text.slice(0, 900));
    if (isSoundProduct(product)) return drawingOfWork('phone');
    return pages.view(products.site.absolute(url));
  }

  return { make, paper, source, ofSystem };
}

/** Plays a film without its beginning, since most films open with a still picture or a fade. */
function loopWithoutOpening(video: HTMLVideoElement) {
  const start = () => {
    video.currentTime = Math.min(0.8, video.duration / 4) || 0;
    video.play().catch(() => {}); // a film out of sight can't start; it plays once it is in sight
  };
  video.onloadedmetadata = video.onended = start;
}
