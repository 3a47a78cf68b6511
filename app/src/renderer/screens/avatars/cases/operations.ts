// What came of an avatar's conversations: figures, the days one by one, and the cases with the owner's review of each.
import { fmtDate, h, repaint } from '../../host/index.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { formatNumber } from '../../../words/figures.ts';
import { button, download, field, input, select, type Child } from '../../kits/making/index.ts';
import { hint, waiting } from '../editor/controls.ts';
import type { Library } from '../library.ts';
import { codeOf, t } from '../words.ts';
import {
  capturedIn,
  caseFilters,
  casesCsv,
  casesShown,
  localDateTime,
  passesFilter,
  reviewStates,
  stateWord,
  utcTime,
  type Case,
  type CaseFilter,
  type Report,
  type Review,
} from './cases.ts';

const periods = { 7: 'week', 30: 'month', 90: 'quarter' } as const;

/** Cases that are listed at first, and with each wish for more. */
const PAGE = 50;

type Message = 'saved' | 'saveError' | 'stale';

/** `drafts` holds the reviews that aren't saved yet, by conversation; `onDrafts` hears of each change in it. */
export function operationsPanel(
  { ctx, routes }: Library,
  avatarId: string,
  drafts: Map<string, Review>,
  onDrafts: () => void,
): HTMLElement {
  const begin = ctx.newest();
  let days: keyof typeof periods = 30;
  let report: Report | undefined;
  let isLoading = false;
  let hasFailed = false;
  let query = '';
  let filter: CaseFilter = 'all';
  let openCase = '';
  let most = PAGE;
  const saving = new Set<string>();
  const messages = new Map<string, Message>();

  /** `isQuiet` leaves the cases in place until the new ones come. */
  async function load({ isQuiet = false } = {}) {
    const isWanted = begin();
    [isLoading, hasFailed] = [!isQuiet, false];
    if (!isQuiet) [report, openCase] = [undefined, ''];
    paint();
    try {
      const answer = await routes.operations(avatarId, days);
      if (!isWanted()) return;
      report = answer;
    } catch {
      if (!isWanted()) return;
      hasFailed = true;
    }
    isLoading = false;
    paint();
  }

  // one case

  function change(one: Case, values: Partial<Review>) {
    drafts.set(one.id, { ...(drafts.get(one.id) ?? one.review), ...values });
    onDrafts();
  }

  async function save(one: Case) {
    const { id } = one;
    if (saving.has(id)) return;
    saving.add(id);
    messages.delete(id);
    paintCases();
    try {
      const sent = drafts.get(id) ?? one.review;
      const review = await routes.saveReview(avatarId, id, sent);
      if (drafts.get(id) === sent) drafts.delete(id);
      onDrafts();
      if (report) {
        const cases = report.cases.map((other) => (other.id === id ? { ...other, review } : other));
        const needsAttention = cases.filter((other) => passesFilter(other, 'needsAttention')).length;
        report = { ...report, cases, totals: { ...report.totals, needsAttention } };
      }
      messages.set(id, 'saved');
    } catch (failure) {
      const isStale = codeOf(failure) === 'stale_revision';
      messages.set(id, isStale ? 'stale' : 'saveError');
      if (isStale && ctx.alive) await load({ isQuiet: true });
    }
    saving.delete(id);
    paint();
  }

  /** Somebody else has saved a review meanwhile: the owner sees it and says whether their own draft stays. */
  function staleNote(one: Case): Child {
    const { status, note: text, followUpAt, revision } = one.review;
    const keep = () => {
      change(one, { revision });
      messages.delete(one.id);
      paintCases();
    };
    const discard = () => {
      drafts.delete(one.id);
      messages.delete(one.id);
      onDrafts();
      paintCases();
    };
    return h(
      '.ns-card.ns-stack',
      { role: 'alert' },
      h('p', t('a:operationsCopy.stale')),
      h('p', { dir: 'auto' }, [stateWord(status), fmtDate(followUpAt), text].filter(Boolean).join(' · ')),
      h(
        '.ns-row',
        button(t('a:operationsCopy.keepDraft'), keep, { kind: 'plain', small: true }),
        button(t('a:operationsCopy.discardDraft'), discard, { kind: 'danger', small: true }),
      ),
    );
  }

  function reviewForm(one: Case): Child {
    const shown = drafts.get(one.id) ?? one.review;
    const isSaving = saving.has(one.id);
    const message = messages.get(one.id);
    const state = select(
      reviewStates.map((value) => ({ value, label: t(`a:operationsCopy.${value}`) })),
      shown.status,
    );
    state.onchange = () => change(one, { status: state.value });
    const followUp = input({
      type: 'datetime-local',
      value: localDateTime(shown.followUpAt),
      onchange: () => change(one, { followUpAt: utcTime(followUp.value) }),
    });
    const text: HTMLTextAreaElement = h('textarea', {
      rows: 3,
      maxLength: 4000,
      dir: 'auto',
      value: shown.note,
      oninput: () => change(one, { note: text.value }),
    });
    return h(
      'fieldset.ns-stack.av-review',
      { disabled: isSaving },
      h(
        '.av-pair',
        field(t('a:operationsCopy.status'), state),
        field(t('a:operationsCopy.followUp'), followUp, t('a:operationsCopy.localTime')),
      ),
      field(t('a:operationsCopy.note'), text),
      hint(t('a:operationsCopy.reviewHint')),
      message === 'stale' && staleNote(one),
      h(
        '.ns-row',
        button(t(isSaving ? 'a:operationsCopy.saving' : 'a:operationsCopy.save'), () => save(one), {
          kind: 'primary',
          small: true,
        }),
        message === 'saved' && h('span.ck-ok', { role: 'status' }, t('a:operationsCopy.saved')),
        message === 'saveError' && h('span.ck-error', { role: 'alert' }, t('a:operationsCopy.saveError')),
      ),
    );
  }

  const details = (one: Case): Child => {
    const captured = capturedIn(one);
    return h(
      '.ns-stack.av-case-body',
      h(
        'div',
        h('h4', t('a:operationsCopy.summary')),
        h('p', { dir: 'auto' }, one.summary || t('a:operationsCopy.noSummary')),
      ),
      h(
        'div',
        h('h4', t('a:operationsCopy.capture')),
        captured.length
          ? h(
              'dl.av-values',
              captured.map(([label, text]) => [
                h('dt', { dir: 'auto' }, label),
                h('dd', { dir: 'auto' }, text),
              ]),
            )
          : h('p', t('a:operationsCopy.noCapture')),
      ),
      hint(`${t('a:operationsCopy.tools')}: ${formatNumber(one.actions)}`),
      reviewForm(one),
    );
  };

  function row(first: Case) {
    const card = h('li.av-case', { tabIndex: -1 });
    let drawn: unknown[] = [];
    function update(one: Case) {
      const isOpen = openCase === one.id;
      const facts = [one, isOpen, isOpen && saving.has(one.id), isOpen && messages.get(one.id)];
      if (facts.every((fact, at) => fact === drawn[at])) return;
      drawn = facts;
      const toggle = () => {
        openCase = isOpen ? '' : one.id;
        paintCases();
      };
      repaint(card, () => [
        h(
          'button.av-case-head',
          { type: 'button', ariaExpanded: String(isOpen), onclick: toggle },
          h('span', fmtDate(one.latestAt)),
          h('strong', stateWord(one.review.status)),
          one.failures > 0 &&
            h('span.ns-badge.bad', `${t('a:operationsCopy.failures')}: ${formatNumber(one.failures)}`),
          one.needsAttention && h('span.ns-badge.warn', t('a:operationsCopy.needsAttention')),
          h('span.ns-faint', t(isOpen ? 'a:operationsCopy.hide' : 'a:operationsCopy.show')),
        ),
        isOpen && details(one),
      ]);
    }
    update(first);
    return { row: card, update };
  }

  // all of them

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
  const search = input({
    type: 'search',
    placeholder: t('a:operationsCopy.search'),
    ariaLabel: t('a:operationsCopy.search'),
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
      h('h3.ns-grow', t('a:operationsCopy.operations')),
      h('div', period),
      button(t('a:operationsCopy.refresh'), () => load(), { icon: 'refresh', small: true }),
    ),
    hint(t('a:operationsCopy.source')),
    facts,
    area,
  );
  const rows = rowsById(list, row, panel);

  /** The open case stays under the owner's hands, whatever their change makes of the search. */
  const isHeld = ({ id }: Case) => id === openCase && (drafts.has(id) || saving.has(id) || messages.has(id));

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
        tile(t('a:operationsCopy.contacts'), totals.contacts, isPartial || hasLegacyContacts),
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

  let told: Report | undefined;
  function paint() {
    if (!ctx.alive) return;
    area.hidden = !report;
    if (!report || report !== told || isLoading || hasFailed)
      repaint(facts, () => [
        isLoading && waiting(t('a:operationsCopy.loading')),
        hasFailed && h('p.failure', { role: 'alert' }, t('a:operationsCopy.loadError')),
        report && figures(report),
      ]);
    told = report;
    paintCases();
  }
  void load();
  return panel;
}
