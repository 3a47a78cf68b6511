// The board: a column for each stage, and a card for each piece of content (item).
import { loadingNote } from '../../../controls/load-notes.ts';
import { button } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { grownList, rowsBelowBar } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { emptyNote, failNote, fill, h, type ScreenContext } from '../../host/index.ts';
import type { Hub, HubView } from '../hub.ts';
import type { Item } from '../records.ts';
import { named, t } from '../words.ts';
import { BOARD_STAGES, byRating, columnOf } from './card-facts.ts';
import { itemCard } from './card.ts';
import { firstUpload } from './first-upload.ts';

/**
 * The height of the bar with links to the stages, as in the styles. A column draws further cards only when its end is
 * in view, and what is hidden behind the bar isn't in view.
 */
const BAR_HEIGHT = 72;

export function boardView(ctx: ScreenContext, hub: Hub): HubView {
  const upload = firstUpload(ctx, hub);
  const columns = BOARD_STAGES.map((stage) => {
    const count = h('span.hub-count');
    const cards = h('.hub-cards');
    const none = h('p.hub-none', t('emptyColumn'));
    const heading = h('h2', named('stages', stage), ' ', count);
    const { show } = liveRows<Item>(cards, (item) => itemCard(hub, item), heading);
    heading.tabIndex = -1;
    const node = h('section.hub-column', heading, none, cards);
    const countInWay = h('span.hub-count');
    const way = button('tiny-btn ghost', undefined, async () => {
      heading.focus({ preventScroll: true });
      // scrolls again in the next frames: cards in view then get their real height, and columns in view get more cards
      for (let frame = 0; frame < 3; frame++) {
        node.scrollIntoView({ block: 'start' });
        await framePainted();
      }
    });
    way.append(named('stages', stage), ' ', countInWay);
    const counts = [count, countInWay];
    return { stage, node, way, counts, none, cards: grownList(cards, show, rowsBelowBar(BAR_HEIGHT, 10)) };
  });
  const board = h(
    '.hub-board',
    // a bar with a link to each stage, for narrow screens, where the stages are below each other
    h(
      'nav.hub-stages',
      { ariaLabel: named('views', 'board') },
      columns.map(({ way }) => way),
    ),
    columns.map(({ node }) => node),
  );
  const node = h('div');
  const whenOtherChoice = whenDifferent();
  let standing: 'loading' | 'error' | 'empty' | 'nothing' | 'board' | undefined;

  function stateNow() {
    const { list, items } = hub.state;
    if (list !== 'ready') return list === 'loading' ? 'loading' : 'error';
    const { businesses, platform, words } = hub.filter;
    if (items.length) return 'board';
    return businesses.length || platform || words ? 'nothing' : 'empty';
  }

  function noteFor(state: Exclude<typeof standing, 'board' | undefined>) {
    if (state === 'loading') return loadingNote();
    if (state === 'error') return failNote(hub.state.trouble || t('loadError'), hub.loadItems);
    if (state === 'nothing') return h('.empty', h('strong', t('nothingFound')));
    const idea = button('', t('newIdea'), () => hub.openSheet('idea', undefined));
    const post = button('primary', t('newPost'), () => hub.openSheet('schedule', {}));
    return emptyNote(t('emptyTitle'), t('emptyBody'), h('.ns-row', post, idea, upload.button), upload.status);
  }

  function update() {
    const state = stateNow();
    if (state !== standing) fill(node, state === 'board' ? board : noteFor(state));
    standing = state;
    if (state !== 'board') return;
    const items = hub.state.byRating ? byRating(hub.state.items) : hub.state.items;
    let anew = false;
    whenOtherChoice([hub.filter, hub.state.byRating], () => (anew = true));
    for (const { stage, counts, none, cards } of columns) {
      const own = items.filter((item) => columnOf(item) === stage);
      cards.show(own, { anew });
      for (const count of counts) count.textContent = String(own.length);
      none.hidden = own.length > 0;
    }
  }

  update();
  return {
    node,
    update,
    reach(id) {
      for (const { cards } of columns) cards.reach((item) => item.id === id);
    },
  };
}
