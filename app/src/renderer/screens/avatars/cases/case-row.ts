// One case in the list. A case is a conversation in which an avatar collected data; the owner can add a review to it.
import { fmtDate, h, repaint } from '../../host/index.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { formatNumber } from '../../../words/figures.ts';
import { t as tOfWindow } from '../../../words/lookup.ts';
import { button, field, input, select, type Child } from '../../kits/making/index.ts';
import { hint } from '../editor/controls.ts';
import { t } from '../words.ts';
import { capturedIn, localDateTime, reviewStates, stateWord, utcTime, type Case } from './cases.ts';
import type { Reviews } from './reviews.ts';

interface Around {
  reviews: Reviews;
  isOpen(id: string): boolean;
  toggle(id: string): void;
  /** Saves the owner's review of the case. */
  save(one: Case): unknown;
  /** Called once the owner has chosen between their own unsaved review and somebody else's. */
  settled(): void;
}

export function caseRow(first: Case, around: Around) {
  const { reviews } = around;
  const row = h('li.av-case', { tabIndex: -1 });
  let drawn: unknown[] = [];
  function update(one: Case) {
    const isOpen = around.isOpen(one.id);
    const facts = [one, isOpen, isOpen && reviews.isSaving(one.id), isOpen && reviews.outcomeOf(one.id)];
    if (facts.every((fact, at) => fact === drawn[at])) return;
    drawn = facts;
    repaint(row, () => [
      h(
        'button.av-case-head',
        { type: 'button', ariaExpanded: String(isOpen), onclick: () => around.toggle(one.id) },
        h('span', { 'data-row-name': '' }, fmtDate(one.latestAt)),
        h('strong', stateWord(one.review.status)),
        one.failures > 0 &&
          h('span.ns-badge.bad', `${t('a:operationsCopy.failures')}: ${formatNumber(one.failures)}`),
        one.needsAttention && h('span.ns-badge.warn', t('a:operationsCopy.needsAttention')),
        h('span.ns-faint', t(isOpen ? 'hide' : 'show')),
      ),
      isOpen && details(one, around),
    ]);
  }
  update(first);
  return { row, update };
}

function details(one: Case, around: Around): Child {
  const captured = capturedIn(one);
  return h(
    '.ns-stack.av-case-body',
    h('div', h('h4', t('summary')), h('p', { dir: 'auto' }, one.summary || t('a:operationsCopy.noSummary'))),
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
    reviewForm(one, around),
  );
}

function reviewForm(one: Case, around: Around): Child {
  const { reviews, save } = around;
  const shown = reviews.nowOf(one);
  const isSaving = reviews.isSaving(one.id);
  const outcome = reviews.outcomeOf(one.id);
  const state = select(
    reviewStates.map((value) => ({ value, label: t(`a:operationsCopy.${value}`) })),
    shown.status,
  );
  state.onchange = () => reviews.change(one, { status: state.value });
  const followUp = input({
    type: 'datetime-local',
    value: localDateTime(shown.followUpAt),
    onchange: () => reviews.change(one, { followUpAt: utcTime(followUp.value) }),
  });
  const text: HTMLTextAreaElement = h('textarea', {
    rows: 3,
    maxLength: 4000,
    dir: 'auto',
    value: shown.note,
    oninput: () => reviews.change(one, { note: text.value }),
  });
  function showSaved() {
    const { status, followUpAt, note } = one.review;
    [state.value, followUp.value, text.value] = [status, localDateTime(followUpAt), note];
  }
  return h(
    'fieldset.ns-stack.av-review',
    { disabled: isSaving },
    !isSaving && earlierChangesNote(reviews.begunOn(one), showSaved),
    h(
      '.av-pair',
      field(t('status'), state),
      field(t('a:operationsCopy.followUp'), followUp, t('a:operationsCopy.localTime')),
    ),
    field(t('a:operationsCopy.note'), text),
    hint(t('a:operationsCopy.reviewHint')),
    outcome === 'stale' && staleNote(one, around),
    h(
      '.ns-row',
      button(t(isSaving ? 'saving' : 'save'), () => save(one), {
        kind: 'primary',
        small: true,
      }),
      outcome === 'saved' && h('span.ck-ok', { role: 'status' }, t('saved')),
      outcome === 'saveError' && h('span.ck-error', { role: 'alert' }, t('a:operationsCopy.saveError')),
      outcome === 'unsure' && h('span.ck-error', { role: 'alert' }, tOfWindow('err_no_answer')),
    ),
  );
}

/** Shown if somebody else has saved a review meanwhile: the owner decides whether their own unsaved one stays. */
function staleNote(one: Case, { reviews, settled }: Around): Child {
  const { status, note, followUpAt } = one.review;
  const choice = (key: 'keepDraft' | 'discardDraft', kind: 'plain' | 'danger') =>
    button(
      t(`a:operationsCopy.${key}`),
      () => {
        reviews[key](one);
        settled();
      },
      { kind, small: true },
    );
  return h(
    '.ns-card.ns-stack',
    { role: 'alert' },
    h('p', t('a:operationsCopy.stale')),
    h('p', { dir: 'auto' }, [stateWord(status), fmtDate(followUpAt), note].filter(Boolean).join(' · ')),
    h('.ns-row', choice('keepDraft', 'plain'), choice('discardDraft', 'danger')),
  );
}
