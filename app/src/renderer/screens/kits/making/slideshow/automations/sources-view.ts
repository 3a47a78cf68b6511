// Earlier slideshows, whose settings can be loaded into an automation.
import { errorText, fill, h, searchInput } from '../../../../host/index.ts';
import { rowsById, type LiveRow } from '../../../../../shared/rows-by-id.ts';
import { joined } from '../../../../../words/figures.ts';
import { searchable } from '../../../../../words/searchable.ts';
import { button, errorNote, icon } from '../../elements.ts';
import { livePart } from '../../live-part.ts';
import type { HistoryItem } from '../records.ts';
import { picturesOf } from '../rules.ts';
import { nameOf } from '../vocabulary.ts';
import { t } from '../words.ts';
import type { Planner } from './planner.ts';

const AT_ONCE = 8;

function factsOf({ saved, slides }: HistoryItem): string[] {
  const text = (key: string) => String(saved[key] ?? '');
  return [
    nameOf('cs', text('content_style')),
    nameOf('vs', text('visual_style')),
    nameOf('nd', text('narrative_device') || 'auto'),
    t('cr_gr_au_n_slides', { count: Number(saved.slide_count) || slides.length || 6 }),
    text('language_label') || text('language') || t('cr_gr_au_auto_language'),
  ].filter(Boolean);
}

const titleOf = ({ goal, saved, slideshow }: HistoryItem) =>
  goal || String(saved.goal ?? '') || slideshow.concept || t('cr_gr_au_untitled');

const textOf = (item: HistoryItem) =>
  searchable(
    [
      item.goal,
      item.slideshow.concept,
      ...['goal', 'narrative_topic', 'research_topic', 'featured_solution', 'language', 'language_label'].map(
        (key) => item.saved[key] ?? '',
      ),
      ...['content_style', 'visual_style'].map((key) => item.saved[key] ?? ''),
      ...factsOf(item),
    ].join(' '),
  );

/** Lists earlier slideshows. `onLoad` is called when the settings of one have been put into the automation's form. */
export function sourcesView(planner: Planner, onLoad: () => void) {
  const { state, ctx } = planner;
  let visible = AT_ONCE;

  function row(first: HistoryItem): LiveRow<HistoryItem> {
    let item = first;
    const thumb = first.thumb || picturesOf(first.slides)[0]?.url;
    const load = button(
      '',
      async () => {
        if (await planner.loadSettings(item)) onLoad();
      },
      { kind: 'plain', small: true },
    );
    return {
      row: h(
        'li.ss-item.au-source',
        { tabIndex: -1 },
        thumb ? h('img.ss-thumb', { src: ctx.shown(thumb), alt: '', loading: 'lazy' }) : h('span.ss-thumb'),
        h(
          '.ns-grow',
          h('strong', { dir: 'auto', 'data-row-name': '' }, titleOf(first)),
          h('p.ns-faint', { 'data-row-name': '' }, joined(...factsOf(first))),
        ),
        load,
      ),
      update(next) {
        item = next;
        const [isLoading, isLoaded] = [state.loadingId === next.id, state.loadedId === next.id];
        const label = isLoading ? '…' : t(isLoaded ? 'cr_gr_au_loaded' : 'cr_gr_au_load_settings');
        if (load.textContent !== label)
          fill(load, !isLoading && icon(isLoaded ? 'check' : 'copy', 14), label);
        load.disabled = !!state.loadingId && !isLoading;
      },
    };
  }

  const search = searchInput(t('cr_gr_au_search_ph'), {
    oninput() {
      visible = AT_ONCE;
      update();
    },
  });
  const hint = h('p.ns-faint', { role: 'status' });
  const list = h('ol.ss-items');
  const more = button(
    '',
    () => {
      const first = visible;
      visible += AT_ONCE;
      update();
      if (more.hidden) (list.children[first] as HTMLElement | undefined)?.focus({ preventScroll: true });
    },
    { kind: 'plain', small: true },
  );
  const rows = rowsById(list, row, search);
  const trouble = livePart(
    '',
    () => state.slideshowsFailure && errorText(state.slideshowsFailure),
    () =>
      !!state.slideshowsFailure &&
      errorNote(state.slideshowsFailure, planner.loadSlideshows, t('cr_gr_ss_hist_failed')),
  );

  function update() {
    const { slideshows, isLoadingSlideshows, slideshowsFailure } = state;
    const wanted = searchable(search.value.trim());
    const found = wanted ? slideshows.filter((item) => textOf(item).includes(wanted)) : slideshows;
    const shown = found.slice(0, visible);
    search.hidden = !slideshows.length;
    hint.hidden = found.length > 0 || (!slideshows.length && !!slideshowsFailure);
    hint.textContent = isLoadingSlideshows
      ? t('cr_gr_au_loading_refs')
      : t(slideshows.length ? 'cr_gr_au_no_match' : 'cr_gr_au_no_sources');
    list.hidden = !shown.length;
    rows.show(shown);
    rows.updateShown(shown);
    more.hidden = found.length <= visible;
    more.textContent = t('cr_gr_au_show_more', { count: found.length - shown.length });
    trouble.update();
  }
  planner.onPaint(update);
  update();
  return h(
    'section.ns-card.ns-stack',
    { ariaLabel: t('cr_gr_au_from_title') },
    h('div', h('h3', t('cr_gr_au_from_title')), h('p.ns-faint', t('cr_gr_au_from_hint'))),
    search,
    trouble.node,
    hint,
    list,
    more,
  );
}
