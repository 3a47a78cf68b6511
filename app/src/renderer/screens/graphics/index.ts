// The graphics studio: makes concepts from a brief, and images from the concepts.
import './graphics.css';
import { append, h, mountLate, screen, tabs, type MakingContext } from '../kits/making/index.ts';
import { bulkForm } from './bulk/bulk-form.ts';
import { bulkGallery } from './bulk/bulk-gallery.ts';
import { briefForm } from './brief/brief-form.ts';
import { resultsView } from './results/results.ts';
import { savedLine } from './saved-line.ts';
import { openStudio, type Studio, type Tab } from './studio.ts';
import { topOf } from './top.ts';
import { t, words as ownWords } from './words.ts';

function build(root: HTMLElement, ctx: MakingContext) {
  const earlierVisit = ctx.kept<Studio>('studio');
  const studio = openStudio(ctx, (tab) => bar.current === tab || bar.select(tab));
  ctx.keep('studio', studio);
  ctx.onLeave(studio.copy.leave);

  const views: Record<string, HTMLElement> = {
    images: h('.ck-columns', briefForm(studio), resultsView(studio, false)),
    bulk: h('.ck-columns', bulkForm(studio), bulkGallery(studio, false)),
    history: h('.gr-history', bulkGallery(studio, true), resultsView(studio, true)),
    slideshow: h('div'),
  };
  const openSlideshows = () =>
    mountLate(views.slideshow!, async (box) => {
      const { mountSlideshows } = await import('../kits/making/slideshow/index.ts');
      await mountSlideshows(box, ctx);
    });
  const badge = h('span.ns-badge');
  const bar = tabs<Tab>(
    [
      { key: 'images', label: t('cr_gr_tab_images'), icon: 'image' },
      { key: 'bulk', label: t('cr_gr_tab_bulk'), icon: 'layers' },
      { key: 'history', label: [t('cr_gr_tab_history'), badge], icon: 'clock' },
      { key: 'slideshow', label: t('cr_gr_tab_slideshow'), icon: 'video' },
    ],
    show,
    'images',
  );
  function show(tab: Tab) {
    for (const [name, view] of Object.entries(views)) view.hidden = name !== tab;
    if (tab === 'slideshow' && !views.slideshow!.hasChildNodes()) void openSlideshows();
    ctx.setPlace(t(`cr_gr_tab_${tab}` as 'cr_gr_tab_images'));
    studio.paint();
  }
  studio.onPaint(() => {
    const { blocks, batch } = studio.work;
    badge.textContent = String(blocks.length + batch.items.length);
    badge.style.visibility = studio.copy.isReady ? '' : 'hidden'; // an invisible badge keeps its space
  });

  append(
    root,
    h(
      '.ck-studio.graphics',
      topOf(studio),
      bar.node,
      savedLine(studio, () => bar.current || 'images'),
      Object.values(views),
    ),
  );
  show('images');
  void studio.readUsage();
  void studio.load(earlierVisit);
}

export const { words, mount } = screen({ words: ownWords, mount: build });
