// The results of an avatar's conversations: figures, single days, and the cases with the owner's review of each.
import { fmtDate, h, readUpToDate, repaint, searchInput, waitingNote } from '../../host/index.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { formatNumber } from '../../../words/figures.ts';
import { button, download, select, type Child } from '../../kits/making/index.ts';
import { hint } from '../editor/controls.ts';
import type { ItemCopies } from '../../../controls/working-copy.ts';
import { latestRead } from '../latest-read.ts';
import type { Library } from '../library.ts';
import { t } from '../words.ts';
import { caseRow } from './case-row.ts';
import {
  caseFilters,
  casesCsv,
  casesShown,
  type Case,
  type CaseFilter,
  type Report,
  type Review,
} from './cases.ts';
import { openReviews, withReview } from './reviews.ts';

const periods = { 7: 'week', 30: 'month', 90: 'quarter' } as const;

/** How many cases are listed at first, and how many are added when the owner asks for more. */
const PAGE = 50;

/** `drafts` holds unsaved reviews by case id. `onDrafts` is called after each change to them. */
export function operationsPanel(
  { ctx, routes }: Library,
  avatarId: string,
  drafts: ItemCopies<Review>,
  onDrafts: () => void,
): HTMLElement {
  const { state, run } = latestRead(ctx, paint);
  let days: keyof typeof periods = 30;
  let report: Report | undefined;
  let query = '';
  let filter: CaseFilter = 'all';
  let openCase = '';
  let most = PAGE;
  const reviews = openReviews((id, review) => routes.saveReview(avatarId, id, review), drafts, {
    drafted: onDrafts,
    saved: (id, review) => (report = report && withReview(report, id, review)),
    async readNewer(id) {
      await load({ isQuiet: true });
      return report?.cases.find((one) => one.id === id)?.review;
    },
  });

  /** With `isQuiet`, the old cases stay on the screen until the new ones have come. */
  function load({ isQuiet = false } = {}) {
    if (!isQuiet) [report, openCase] = [undefined, ''];
    return run(
      (isWanted) => readUpToDate(() => routes.operations(avatarId, days), isWanted),
      (answer) => (report = answer),
      { isQuiet },
    );
  }

  async function save(one: Case) {
    const done = reviews.save(one);
    paintCases();
    await done;
    paint();
  }

  const facts = h('.ns-stack');
  const list = h('ul.av-cases');
  const exports = h('.ns-row');
  const none = h('p.ns-faint', t('a:operationsCopy.empty'));
  const period = select(
    Object.entries(periods).map(([value, key]) => ({ value, label: t(`a:operationsCopy.${key}`) })),
    String(days),
    { ariaLabel: t('a:operationsCopy.days') },
  );
  period.onchange = () => {
    days = Number(period.value) as typeof days;
    void load();
  };
  const search = searchInput(t('a:operationsCopy.search'), {
    oninput() {
      [query, most] = [search.value, PAGE];
      paintCases();
    },
  });
  const filterBox = select(
    caseFilters.map((value) => ({ value, label: t(`a:operationsCopy.${value}`) })),
    filter,
    { ariaLabel: t('a:operationsCopy.filter') },
  );
  filterBox.onchange = () => {
    filter = filterBox.value as CaseFilter;
    paintCases();
  };
  const clear = button(t('a:operationsCopy.clear'), () => {
    [query, filter] = ['', 'all'];
    [search.value, filterBox.value] = ['', 'all'];
    paintCases();
    search.focus();
  });
  const more = h(
    '.ns-row',
    button(
      t('a:operationsCopy.moreCases'),
      () => {
        most += PAGE;
        paintCases();
      },
      { kind: 'plain' },
    ),
  );
  const area = h(
    '.ns-stack',
    h('.ns-row', h('.ns-grow', search), h('.ns-grow', filterBox), clear),
    exports,
    none,
    list,
    more,
  );
  const panel = h(
    '.ns-stack',
    { tabIndex: -1 },
    h(
      '.ns-row',
      h('h3.ns-grow', t('a:operationsCopy.cases')),
      h('div', period),
      button(t('refresh'), () => load(), { icon: 'refresh', small: true }),
    ),
    hint(t('a:operationsCopy.source')),
    facts,
    area,
  );
  const around = {
    reviews,
    save,
    settled: paintCases,
    isOpen: (id: string) => id === openCase,
    toggle(id: string) {
      openCase = openCase === id ? '' : id;
      paintCases();
    },
  };
  const rows = rowsById(list, (one: Case) => caseRow(one, around), panel);

  /** A case that the owner is reviewing stays listed, even if it no longer matches the search. */
  const isHeld = ({ id }: Case) => id === openCase && reviews.isHeld(id);

  function paintCases() {
    if (!ctx.alive || !report) return;
    const found = new Set(casesShown(report.cases, query, filter));
    const shown = report.cases.filter((one) => found.has(one) || isHeld(one));
    clear.hidden = !query && filter === 'all';
    none.hidden = shown.length > 0;
    const listed = shown.filter((one, at) => at < most || one.id === openCase);
    rows.show(listed);
    more.hidden = listed.length === shown.length;
    repaint(exports, () => [
      button(
        `${t('a:operationsCopy.export')} (${formatNumber(shown.length)})`,
        () => download(casesCsv(shown), `avatar-requests-${days}d.csv`),
        { kind: 'plain', icon: 'file', small: true, disabled: !shown.length },
      ),
      h('span.ns-faint.ns-grow', t('a:operationsCopy.exportHelp')),
    ]);
  }

  let told: Report | undefined;
  function paint() {
    if (!ctx.alive) return;
    area.hidden = !report;
    if (!report || report !== told || state.isLoading || state.hasFailed)
      repaint(facts, () => [
        state.isLoading && waitingNote(),
        state.hasFailed && h('p.failure', { role: 'alert' }, t('a:operationsCopy.loadError')),
        report && figures(report),
      ]);
    told = report;
    paintCases();
  }
  void load();
  return panel;
}

function figures({ totals, isPartial, hasLegacyContacts, daily }: Report): Child {
  const tile = (label: string, value: number, isBound = isPartial) =>
    h('.av-tile', h('strong', `${isBound ? '≥ ' : ''}${formatNumber(value)}`), h('span.ns-faint', label));
  const most = Math.max(1, ...daily.map(({ actions }) => actions));
  return [
    isPartial && h('p.ns-faint', { role: 'status' }, t('a:operationsCopy.partial')),
    hasLegacyContacts && hint(t('a:operationsCopy.legacyContacts')),
    h(
      '.av-tiles',
      tile(t('a:operationsCopy.cases'), totals.cases),
      tile(t('a:operationsCopy.withContact'), totals.contacts, isPartial || hasLegacyContacts),
      tile(t('a:operationsCopy.failures'), totals.failures),
      tile(t('a:operationsCopy.attention'), totals.needsAttention),
    ),
    h(
      'details.av-fold',
      h('summary', t('a:operationsCopy.trend')),
      h(
        'ol.av-trend',
        daily.map(({ date, actions }) =>
          h(
            'li',
            h('span', fmtDate(date, { day: 'numeric', month: 'short' })),
            h('meter', { min: 0, max: most, value: actions, ariaLabel: `${date}: ${actions}` }),
            h('span', formatNumber(actions)),
          ),
        ),
      ),
    ),
  ];
}
