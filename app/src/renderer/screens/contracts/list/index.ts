// The contracts of a workspace: search, filters, exports, and actions on many at a time.
import { isEqual } from '../../../shared/is-equal.ts';
import { button, h, input, livePart, tabs } from '../../kits/making/index.ts';
import { openEditor } from '../editor/opening.ts';
import { libraryBox } from '../libraries/library-box.ts';
import {
  afterTyping,
  check,
  errNote,
  setUnlessFocused,
  loading,
  muted,
  section,
  type View,
} from '../parts.ts';
import type { Shell } from '../shell.ts';
import { STATES, statusLabel } from '../code-names.ts';
import { t } from '../words.ts';
import { filtersPanel } from './filters.ts';
import { EMPTY_FILTERS, isFiltered, type Filters } from './query.ts';
import { bulkPanel, evidencePanel, selectToggle } from './selecting.ts';
import { contractTable } from './table.ts';

const MAIN: [status: string, word: string][] = [
  ['', 'All'],
  ['sent', 'Waiting to be signed'],
  ['in_progress', 'In progress'],
  ['completed', 'Fully signed'],
  ['draft', 'Drafts'],
];
const FURTHER = Object.keys(STATES).filter((status) => !MAIN.some(([one]) => one === status));

export function listView(shell: Shell): View {
  const { state, ctx } = shell;

  /** Applies a choice and reads the contracts again. The old rows stay until the new ones come. */
  function change(changes: Partial<typeof state>) {
    Object.assign(state, changes);
    shell.draw();
    void shell.reload();
  }
  const clearFilters = () => change({ search: '', status: '', filters: EMPTY_FILTERS });

  const statuses = livePart(
    '',
    () => [state.status, state.archived, state.stats],
    () => {
      const { stats, archived, status } = state;
      const all = Object.values(stats).reduce((sum, count) => sum + count, 0);
      const further = FURTHER.filter((one) => archived || stats[one] || one === status);
      const items = [
        ...MAIN.map(([key, word]) => [key, t(word)] as const),
        ...further.map((one) => [one, statusLabel(one)] as const),
      ];
      const bar = tabs(
        items.map(([key, label]) => ({
          key: key || 'all',
          label,
          badge: archived ? undefined : key ? (stats[key] ?? 0) : all,
        })),
        (key) => change({ status: key === 'all' ? '' : key }),
      );
      bar.select(status || 'all', true);
      return bar.node;
    },
  );

  const search = input({
    type: 'search',
    value: state.search,
    placeholder: t('Search by signer, contract, phone or email'),
    ariaLabel: t('Search contracts'),
  });
  const searchLater = afterTyping(ctx.later, 250, () => {
    if (state.search !== search.value) change({ search: search.value });
  });
  search.oninput = searchLater;

  const layouts = livePart(
    'ct-layouts',
    () => state.view,
    () =>
      (['table', 'cards'] as const).map((view) => {
        const word = t(view === 'table' ? 'Table' : 'Rows');
        const made = button(word, () => shell.setLayout(view), { small: true });
        made.ariaPressed = String(state.view === view);
        return made;
      }),
  );

  const filters = filtersPanel(shell, change);
  const views = section(t('Saved team views'), (body) =>
    libraryBox(shell, body, {
      current: () => ({
        filters: state.filters,
        status: state.status,
        query: state.search,
        archived: state.archived,
      }),
      apply(payload) {
        const { filters: chosen, status, query, archived } = payload as Record<string, unknown>;
        const search_ = typeof query === 'string' ? query : '';
        search.value = search_;
        change({
          filters: { ...EMPTY_FILTERS, ...(chosen as Filters) },
          search: search_,
          status: typeof status === 'string' ? status : '',
          archived: archived === true,
        });
      },
    }),
  );
  const { paths } = shell.api;
  const bulk = selectToggle(shell, 'bulk', 'Bulk actions');
  const evidence = selectToggle(shell, 'evidence', 'Select contracts to download');
  const exports = section(t('Export and downloads'), (body) => {
    body.append(
      h(
        '.ns-row',
        button(t('Export CSV'), () =>
          shell.saveTable(paths.list(state.wid, shell.listQuery()), 'contracts.csv'),
        ),
        button(t('Export signer answers'), () =>
          shell.saveTable(paths.answers(state.wid, shell.listQuery()), 'contract-answers.csv'),
        ),
        evidence.node,
      ),
      muted(t('Contracts load in batches of 100. CSV export includes up to 10,000.')),
    );
  });

  const acts = livePart(
    'ns-row',
    () => [shell.canEdit(), shell.canSend(), state.archived, !!state.search || isFiltered(state.filters)],
    () => [
      (shell.canEdit() || shell.canSend()) && bulk.node,
      check(state.archived, t('Show archived contracts'), (archived) => change({ archived, status: '' }), {
        'data-passing': '',
      }),
      (state.search || isFiltered(state.filters)) && button(t('Clear all filters'), clearFilters),
    ],
  );

  const panel = h('div');
  let panelKind = '';
  let openPanel: View | undefined;
  function updatePanel() {
    if (panelKind !== state.selecting) {
      panelKind = state.selecting;
      const make = { '': undefined, bulk: bulkPanel, evidence: evidencePanel }[state.selecting];
      openPanel = make?.(shell);
      panel.replaceChildren(...(openPanel ? [openPanel.node] : []));
    }
    openPanel?.update?.();
  }

  const trouble = livePart(
    '',
    () => (state.listError ? String(state.listError) : ''),
    () =>
      !!state.listError &&
      errNote(state.listError, () => {
        state.loading = true;
        return shell.reload();
      }),
  );
  const table = contractTable(shell);
  const isShown = () => state.items.filter(({ archived }) => archived === state.archived);
  const rest = livePart(
    '',
    () => [
      isShown().length > 0,
      state.loading,
      !!state.listError,
      state.more,
      state.archived,
      !!(state.search || state.status || isFiltered(state.filters)),
      shell.canEdit(),
    ],
    () => {
      if (isShown().length)
        return state.more && h('.ct-more', button(t('Load more contracts'), loadMore, { kind: 'plain' }));
      if (state.loading) return loading();
      return !state.listError && emptyState();
    },
  );

  function emptyState() {
    const empty = (title: string, text: string, ...acts: (Node | false)[]) =>
      h('.empty', h('strong', t(title)), h('p', t(text)), h('.ns-row', acts));
    if (state.search || state.status || isFiltered(state.filters))
      return empty(
        'No matching contracts',
        'Try another search or clear the filters.',
        button(t('Clear all filters'), clearFilters, { kind: 'plain' }),
      );
    if (state.archived) return empty('Your archive is empty', 'Contracts you archive will appear here.');
    return empty(
      'Your next agreement starts here',
      'Upload a document or start from a reusable template.',
      shell.canEdit() &&
        button(t('New contract'), () => openEditor(shell, { mode: 'new' }), { kind: 'primary' }),
      shell.canEdit() && button(t('Browse templates'), () => shell.goTab('templates'), { kind: 'plain' }),
    );
  }

  async function loadMore() {
    const { wid } = state;
    const query = shell.listQuery();
    await shell.attempt(async () => {
      let items: typeof state.items;
      let further: typeof state.items;
      do {
        ({ items } = state);
        further = await shell.api.contracts(wid, { ...query, offset: items.length });
        if (state.wid !== wid || !isEqual(shell.listQuery(), query)) return;
      } while (state.items !== items); // the list was read again meanwhile
      const known = new Set(items.map(({ id }) => id));
      state.items = [...items, ...further.filter(({ id }) => !known.has(id))];
      state.more = further.length === 100;
      shell.draw();
    });
  }

  return {
    node: h(
      '.ns-stack',
      statuses.node,
      h('.ct-search', { 'data-passing': '' }, search, layouts.node),
      h('.ct-tools', filters.node, views, exports),
      acts.node,
      panel,
      trouble.node,
      table.node,
      rest.node,
    ),
    update() {
      statuses.update();
      setUnlessFocused(search, state.search);
      layouts.update();
      filters.update();
      acts.update();
      bulk.update();
      evidence.update();
      updatePanel();
      trouble.update();
      table.show(isShown());
      rest.update();
    },
    leave: table.leave,
  };
}
