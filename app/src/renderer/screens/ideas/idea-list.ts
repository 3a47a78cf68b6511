// The cards of the ideas, with their count above and a button for more below.
import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { replaceRows } from '../../shared/replace-rows.ts';
import { formatNumber } from '../../words/figures.ts';
import { badge, fill, h, skeletons } from '../host/index.ts';
import type { HeldIdeas } from './held-ideas.ts';
import { shortConcept, type AppIdea } from './ideas.ts';
import { t } from './words.ts';

export function ideaList(held: HeldIdeas, open: (idea: AppIdea) => void) {
  const waiting = h('div');
  const count = h('p.ns-faint', { role: 'status' });
  const grid = h('.ns-cards');
  const empty = h('p.empty', t('empty'));
  const more = button('ideas-more', '', held.more);
  const content = h('.ns-stack', count, grid, empty, more);
  /** Cards are built once, so that a growing list doesn't rebuild them. */
  const cards = new WeakMap<AppIdea, HTMLElement>();

  function cardOf(idea: AppIdea) {
    const made = cards.get(idea) ?? card(idea, () => open(idea));
    cards.set(idea, made);
    return made;
  }

  function paint() {
    const { ideas, loading, hasMore, trouble } = held.state;
    const n = ideas.length;
    fill(waiting, loading === 'first' && skeletons(6, t('loading')));
    content.hidden = loading === 'first';
    count.textContent = t(n === 1 ? 'idea_count_one' : 'idea_count', { count: formatNumber(n) });
    count.hidden = !n;
    empty.hidden = !!(n || trouble || loading);

    const last = grid.lastElementChild;
    replaceRows(grid, ideas.map(cardOf), 'idea');
    // keyboard users go on at the first new card, not below the new cards
    if (more === document.activeElement && !loading && !trouble)
      ((last?.nextElementSibling ?? last) as HTMLElement | null)?.focus({ preventScroll: true });
    more.hidden = !hasMore || !n;
    more.ariaBusy = loading ? 'true' : null;
    more.textContent = t(loading ? 'loading_more' : 'more');
  }

  return { node: h('div', waiting, content), paint };
}

const card = (idea: AppIdea, open: () => void) =>
  h(
    'button.ns-card.idea-card',
    { type: 'button', dataset: { idea: idea.id }, onclick: open },
    h('span.idea-kind', iconEl('sparkle', 14), badge(t(`cat_${idea.category}`))),
    h('span.idea-title', { dir: 'auto' }, idea.title),
    h('span.muted', { dir: 'auto' }, shortConcept(idea)),
    h('span.idea-explore', t('explore')),
  );
