// The list of concepts: how many there are, a button that makes the missing images, and a card for each.
import { button, fill, h, languageOf, clampCount } from '../../kits/making/index.ts';
import { emptyNote } from '../../host/index.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { generateAll } from '../images.ts';
import type { Studio } from '../studio.ts';
import { COST, DEFAULT_BLOCKS, MAX_BLOCKS, targetOf, type Target } from '../tables.ts';
import { t } from '../words.ts';
import { conceptCard } from './card.ts';

const starters = [
  ['cr_gr_start_launch', 'cr_gr_start_launch_goal'],
  ['cr_gr_start_event', 'cr_gr_start_event_goal'],
  ['cr_gr_start_brand', 'cr_gr_start_brand_goal'],
] as const;

const shortName = (target: Target) =>
  'short' in target ? target.short : t(`w:creativeGen.targetShort.${target.id}`);

/** `isHistory` adds concepts from earlier visits to the screen, and hides the brief's language, placement and count. */
export function resultsView(studio: Studio, isHistory: boolean): HTMLElement {
  const { status, work } = studio;
  const all = () => work.blocks.filter(({ id }) => isHistory || !status.earlier.has(id));
  const missing = () => all().filter(({ imageUrl }) => !imageUrl);

  const empty = isHistory
    ? emptyNote(t('cr_gr_history_empty'))
    : emptyNote(
        t('w:creativeGen.empty.title'),
        t('cr_gr_empty_hint'),
        h(
          '.ns-row.gr-starters',
          starters.map(([label, text]) => button(t(label), () => begin(t(text)), { kind: 'plain' })),
        ),
      );
  function begin(goal: string) {
    work.form.goal = goal;
    studio.touch();
    studio.paint();
    document.querySelector<HTMLElement>('.gr-goal')?.focus();
  }

  const heading = h('h3');
  const facts = h('p.ns-faint');
  const makeAll = button('', () => generateAll(studio, missing()), { kind: 'plain' });
  const bar = h('.gr-bar', h('span'));
  const stop = button('', () => {
    if (status.queue) status.queue.isStopping = true;
    studio.paint();
  });
  const progress = h('.ns-row.gr-progress', bar, stop);
  const filters = choiceButtons(
    { class: 'segmented', name: () => t('cr_gr_filter') },
    ['all', 'favorites'] as const,
    (filter) => button('', () => choose({ filter }), { kind: 'plain' }),
  );
  const layouts = choiceButtons(
    { class: 'segmented', name: () => t('cr_gr_layout') },
    ['grid', 'list'] as const,
    (layout) =>
      button(t(layout === 'grid' ? 'cr_gr_view_gallery' : 'cr_gr_view_list'), () => choose({ layout }), {
        kind: 'plain',
      }),
  );
  function choose(choice: Partial<typeof status>) {
    Object.assign(status, choice);
    studio.paint();
  }
  const noFavorites = h('p.empty', { role: 'status' }, t('cr_gr_no_favorites'));
  const list = h('.gr-cards', { tabIndex: -1 });
  let places = new Map<string, number>();
  const cards = rowsById(list, (concept) => conceptCard(studio, concept, (id) => places.get(id) ?? 0), list);
  const full = h(
    '.ns-stack',
    h('.ns-row.gr-results-head', h('.ns-grow', heading, facts), makeAll),
    progress,
    h('.ns-row', filters.node, layouts.node),
    noFavorites,
    list,
  );
  const node = h('section.gr-results', { ariaLabel: t('cr_gr_concepts') }, empty, full);
  const headChanged = whenDifferent();

  function update() {
    if (node.isConnected && node.closest('[hidden]')) return;
    const concepts = all();
    const favorites = concepts.filter(({ favorite }) => favorite);
    empty.hidden = concepts.length > 0;
    full.hidden = !concepts.length;
    const { queue } = status;
    const count = missing().length;
    const { form } = work;

    headChanged(
      [concepts.length, favorites.length, count, queue, form.language, form.target, form.count],
      () => {
        heading.textContent = isHistory
          ? t('cr_gr_library_count', { count: concepts.length })
          : t('w:creativeGen.results.promptsReady', { count: concepts.length });
        facts.textContent = isHistory
          ? ''
          : [
              languageOf(form.language).label,
              shortName(targetOf(form.target)),
              t('w:creativeGen.creditStrip.imageCount', {
                count: clampCount(form.count, MAX_BLOCKS, DEFAULT_BLOCKS),
              }),
            ].join(' / ');
        fill(
          makeAll,
          queue
            ? `${queue.done} / ${queue.total}`
            : count === 1
              ? t('cr_gr_generate_missing_one')
              : t('cr_gr_generate_missing', { count, credits: count * COST }),
        );
        progress.hidden = !queue;
        bar.style.setProperty('--done', `${Math.round((100 * (queue?.done ?? 0)) / (queue?.total || 1))}%`);
        fill(stop, t(queue?.isStopping ? 'cr_gr_stopping' : 'stop'));
        stop.disabled = !!queue?.isStopping;
        const [every, marked] = filters.node.children;
        fill(every!, `${t('cr_gr_filter_all')} · ${concepts.length}`);
        fill(marked!, `${t('cr_gr_filter_favorites')} · ${favorites.length}`);
      },
    );
    makeAll.disabled = studio.isBusy() || !count;
    filters.mark(status.filter);
    layouts.mark(status.layout);
    list.classList.toggle('as-list', status.layout === 'list');
    const shown = status.filter === 'favorites' ? favorites : concepts;
    noFavorites.hidden = shown.length > 0;
    places = new Map(shown.map(({ id }, at) => [id, at]));
    cards.show(shown);
  }
  studio.onPaint(update);
  update();
  return node;
}
