// The cards of all avatars with their figures and, below the cards, a panel about the calls of one chosen avatar.
import { copiesIn } from '../../../controls/working-copy.ts';
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { prefersStillness } from '../../../shared/prefers-stillness.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber } from '../../../words/figures.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';
import { asText, fmtDate, h, repaint, waitingNote } from '../../host/index.ts';
import { button, icon, select, type Child } from '../../kits/making/index.ts';
import { conversationsPanel } from '../activity/conversations.ts';
import { requestsPanel, retryRow } from '../activity/requests.ts';
import type { Review } from '../cases/cases.ts';
import { operationsPanel } from '../cases/operations.ts';
import { buttons } from '../editor/controls.ts';
import { latestRead } from '../latest-read.ts';
import type { Library } from '../library.ts';
import type { Avatar } from '../records.ts';
import { t } from '../words.ts';
import { avatarCard, type WorkView } from './card.ts';
import { versionKey, readOverview, type Overview } from './figures.ts';

const statuses = ['all', 'active', 'draft', 'inactive'] as const;

interface Acts {
  edit(avatar?: Avatar): void;
}

export function dashboard(library: Library, { edit }: Acts) {
  const { ctx, memory, routes } = library;
  const { state, run } = latestRead(ctx, paint);
  let status = 'all';
  let sort = 'recent';
  let overview: Overview | undefined;
  let identity = '';
  let chosen: { id: string; view: WorkView } | undefined;

  const load = () =>
    run(
      async () => readOverview(await routes.overview()),
      (answer) => (overview = answer),
    );

  function shown(): Avatar[] {
    const wanted = searchable(memory.query.trim());
    const found = memory.avatars.filter(
      ({ config, runtime }) =>
        (status === 'all' || runtime.status === status) && searchable(asText(config.name)).includes(wanted),
    );
    const { compare } = new Intl.Collator(lookupLanguage());
    return sort === 'name'
      ? found.sort((one, other) => compare(asText(one.config.name), asText(other.config.name)))
      : found;
  }

  // the panel below the cards, about the calls of one avatar

  const workspace = h('section.av-work', { tabIndex: -1 });
  const changed = whenDifferent();
  const pending = h('p.ns-faint', { role: 'status' });

  /** Unsaved reviews of one avatar's cases, or without `avatar` of all cases. */
  const reviewsOf = (avatar = '') =>
    copiesIn<Review>((id) => ctx.host.copyOf('case', avatar + id), ctx.host.onLeave);
  const allReviews = reviewsOf();
  function paintPending() {
    const count = allReviews.ids().length;
    pending.hidden = !count;
    pending.textContent = `${t('a:operationsCopy.pendingNotes')} (${formatNumber(count)})`;
  }

  function panel({ id, view }: NonNullable<typeof chosen>): Child {
    if (view === 'requests') return requestsPanel(library, id);
    if (view === 'operations') return operationsPanel(library, id, reviewsOf(`${id}/`), paintPending);
    return conversationsPanel(library, id, view === 'actions' ? 'actions' : 'transcript');
  }
  function choose(id: string, view: WorkView) {
    chosen = { id, view };
    paint();
    // cards that are still to be drawn would push the target of a smooth scroll away
    const isWhole = cards.childElementCount >= shown().length;
    const behavior = isWhole && !prefersStillness() ? 'smooth' : 'instant';
    requestAnimationFrame(() => workspace.scrollIntoView({ block: 'start', behavior }));
  }
  const chosenName = h('h2', { dir: 'auto' });
  function paintWorkspace() {
    chosenName.textContent = asText(library.rowOf(chosen?.id ?? '')?.config.name);
    changed(chosen, () =>
      repaint(workspace, () => {
        if (!chosen) return null;
        const { id, view } = chosen;
        const close = () => {
          chosen = undefined;
          paint();
        };
        return [
          h(
            '.ns-row',
            h('.ns-grow', h('p.ns-faint', t('a:dashboardCopy.title')), chosenName),
            button('', close, { icon: 'close', title: t('close') }),
          ),
          buttons(
            t('a:dashboardCopy.title'),
            [
              ['operations', t('a:operationsCopy.cases')],
              ['conversations', t('a:interactionCopy.conversations')],
              ['requests', t('a:interactionCopy.activity')],
              ['actions', t('a:interactionCopy.actionLog')],
            ],
            view,
            (next) => choose(id, next),
          ),
          panel(chosen),
        ];
      }),
    );
  }

  // the cards of all avatars

  const cards = h('ul.av-cards');
  const add = h(
    'button.av-add',
    { type: 'button', onclick: () => edit() },
    icon('plus', 20),
    t('a:avatarCopy.new'),
  );
  const none = h('p.ns-faint', t('a:avatarCopy.noResults'));
  const rows = rowsById<Avatar>(
    cards,
    (avatar) => avatarCard(library, avatar, (id) => overview?.figures.get(id), { edit, choose }),
    add,
  );

  const shownCards = grownList(cards, rows.show, firstRows(8));

  function paintCards() {
    const found = shown();
    none.hidden = found.length > 0;
    shownCards.show(found);
    if (chosen && !found.some(({ id }) => id === chosen?.id)) chosen = undefined;
    paintWorkspace();
  }

  const pick = (name: string, options: [string, string][], set: (value: string) => void) => {
    const list = select(
      options.map(([value, label]) => ({ value, label })),
      options[0]![0],
      { ariaLabel: name, 'data-passing': '' },
    );
    list.onchange = () => {
      set(list.value);
      paintCards();
    };
    return h('div', list);
  };
  const filters = h(
    '.ns-row',
    pick(
      t('status'),
      statuses.map((one) => [
        one,
        t(one === 'all' ? 'a:operationsCopy.allAvatars' : `a:operationsCopy.${one}`),
      ]),
      (value) => (status = value),
    ),
    pick(
      t('a:operationsCopy.sort'),
      [
        ['recent', t('a:operationsCopy.recent')],
        ['name', t('a:operationsCopy.byName')],
      ],
      (value) => (sort = value),
    ),
  );

  const head = h('.ns-stack');
  const headChanged = whenDifferent();
  function paintHead() {
    const facts = [state.isLoading, state.hasFailed, overview?.sampledAt, overview?.provider];
    headChanged(facts, () =>
      repaint(head, () => {
        const at = fmtDate(overview?.sampledAt, { hour: '2-digit', minute: '2-digit' });
        const { provider } = overview ?? {};
        return [
          h(
            '.ns-row',
            h('h3.ns-grow', t('a:dashboardCopy.title')),
            at && h('span.ns-faint', `${t('a:dashboardCopy.updated')} ${at}`),
            button(t('refresh'), load, { icon: 'refresh', small: true }),
          ),
          state.isLoading && !overview && waitingNote(t('a:dashboardCopy.loading')),
          state.hasFailed && retryRow(t('a:dashboardCopy.error'), load),
          (provider === 'partial' || provider === 'unavailable') &&
            h('p.ns-faint', t(`a:dashboardCopy.${provider}`)),
        ];
      }),
    );
  }

  function paint() {
    if (!ctx.alive) return;
    paintHead();
    paintPending();
    paintCards();
  }

  return {
    node: h('.ns-stack', head, pending, filters, none, cards, add, workspace),
    /** Reads the figures again only if an avatar was added, removed or saved. */
    update() {
      const now = versionKey(memory.avatars);
      if (now !== identity) {
        identity = now;
        overview = undefined;
        if (now) return void load();
      }
      paint();
    },
    search: paintCards,
  };
}
