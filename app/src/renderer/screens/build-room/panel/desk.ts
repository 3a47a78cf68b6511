// The desk: all results of a conversation, to search, mark as favourites, compare and review.
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, searchInput } from '../../host/index.ts';
import { button, select } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { hasRoomFor, readReview, reviewState } from '../library/record.ts';
import { kindWord, type Result } from '../model/result.ts';
import { say } from '../parts.ts';
import { saveReviews } from '../review/report.ts';
import { reviewView } from '../review/review-view.ts';
import { REVIEW_WORDS } from '../review/review-words.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { comparison } from './comparison.ts';
import {
  canCompare,
  entriesOf,
  foundIn,
  noFilter,
  titleOf,
  type DeskFilter,
  type Entry,
} from './desk-entries.ts';

const TONES = { unreviewed: '', changes: 'warn', reviewed: 'ok' };

/** `all` returns every result, those opened in tabs first. */
export function desk(
  room: Room,
  conversation: Conversation,
  actions: RoomActions,
  filter: DeskFilter,
  all: () => Result[],
) {
  const { library } = room;
  const selected = new Set<string>();
  let entries: Entry[] = [];
  let inFront: { id: string; node: HTMLElement; leave(): void } | undefined;

  const search = searchInput(t('cr_wr_dl_search'), { value: filter.query });
  search.oninput = () => {
    filter.query = search.value;
    applyFilter();
  };
  const count = h('span.ns-badge');
  const kinds = picker('kind', t('type'));
  const collections = picker('collection', t('cr_wr_dl_collection'));
  const favorites = button(t('cr_wr_dl_favorites'), toggleFavorites, {
    kind: 'plain',
    icon: 'star',
    small: true,
  });
  favorites.ariaPressed = String(filter.favorite);

  const selection = h('span.ns-grow');
  const compare = button(t('cr_wr_dl_compare'), openComparison, {
    kind: 'plain',
    small: true,
    title: t('cr_wr_dl_compare_hint'),
  });
  const clear = button(t('cr_wr_dl_clear'), clearSelection, { small: true });
  const save = button(
    t('cr_wr_dl_export'),
    () =>
      saveReviews(
        room,
        conversation,
        chosen().map(({ result }) => result),
      ),
    {
      small: true,
    },
  );
  const selectionRow = h('.ns-row', selection, compare, clear, save);

  const list = h('ul.wr-desk');
  const shownRows = new Map<string, HTMLElement>();
  const rows = rowsById<Entry>(list, entryRow);
  const none = h(
    '.wr-none',
    h('p.empty', t('cr_wr_dl_empty')),
    button(t('cr_wr_dl_reset'), reset, { kind: 'plain' }),
  );
  const trouble = h('p.ck-error', { role: 'alert' });
  const empty = h('p.empty', t('cr_wr_empty_panel'));
  const content = h(
    '.wr-panel-page',
    h('.ns-row', h('h3', t('cr_wr_lib_results')), count),
    search,
    h('.ns-row', kinds.node, collections.node, favorites),
    selectionRow,
    none,
    list,
    trouble,
  );
  const node = h('div', empty, content);

  function picker(of: 'kind' | 'collection', name: string) {
    const control = select([], '', { ariaLabel: name });
    control.onchange = () => {
      filter[of] = control.value;
      applyFilter();
    };
    const whenOther = whenDifferent();
    return {
      node: control,
      offer(values: string[], wordFor: (value: string) => string) {
        const found = [...new Set(values)];
        whenOther(found, () => {
          const everything = h('option', { value: '' }, `${name}: ${t('cr_wr_all')}`);
          fill(control, everything, ...found.map((value) => h('option', { value }, wordFor(value))));
          if (!found.includes(filter[of])) filter[of] = '';
          control.value = filter[of];
        });
      },
    };
  }

  function toggleFavorites() {
    filter.favorite = !filter.favorite;
    favorites.ariaPressed = String(filter.favorite);
    applyFilter();
  }

  function reset() {
    Object.assign(filter, noFilter());
    search.value = kinds.node.value = collections.node.value = '';
    favorites.ariaPressed = 'false';
    applyFilter();
    search.focus();
  }

  function applyFilter() {
    const shown = foundIn(entries, filter);
    for (const [id, row] of shownRows) row.hidden = !shown.has(id);
    fill(count, shown.size || '0');
    none.hidden = shown.size > 0;
  }

  const chosen = () => entries.filter(({ id }) => selected.has(id));

  function paintSelection() {
    const { length } = chosen();
    selectionRow.hidden = !length;
    say(selection, `${length} ${t('cr_wr_dl_selected')}`);
    compare.disabled = !canCompare(chosen());
  }

  function clearSelection() {
    selected.clear();
    for (const box of list.querySelectorAll<HTMLInputElement>('input[type=checkbox]')) box.checked = false;
    paintSelection();
    search.focus();
  }

  function entryRow(first: Entry): LiveRow<Entry> {
    let entry = first;
    const box = h('input', { type: 'checkbox', checked: selected.has(entry.id) });
    box.onchange = () => {
      if (box.checked) selected.add(entry.id);
      else selected.delete(entry.id);
      paintSelection();
    };
    const kind = h('span.ns-faint');
    const title = h('b', { dir: 'auto', 'data-row-name': '' });
    const collection = h('span.ns-faint', { dir: 'auto' });
    const pill = h('span.ns-badge');
    const star = button('', () => toggleFavorite(entry), { icon: 'star', small: true });
    const row = h(
      'li.wr-card',
      h('.wr-card-head', box, h('.wr-card-words', title, kind, collection), pill, star),
      h(
        '.ns-row',
        button(t('open'), () => actions.showResult(entry.result), { kind: 'plain', small: true }),
        button(t('cr_wr_dl_review'), () => openReview(entry), { small: true }),
      ),
    );
    shownRows.set(entry.id, row);
    function update(next: Entry) {
      entry = next;
      const { review, revision, result } = next;
      const state = reviewState(review, revision);
      say(kind, kindWord(result.kind));
      say(title, titleOf(next));
      box.ariaLabel = titleOf(next);
      say(collection, review.collection);
      say(pill, t(REVIEW_WORDS[state]));
      pill.className = `ns-badge ${TONES[state]}`;
      star.ariaPressed = String(review.favorite);
      star.dataset.tip = t(review.favorite ? 'cr_wr_dl_unfavorite' : 'cr_wr_dl_mark_favorite');
      star.ariaLabel = `${star.dataset.tip}: ${titleOf(next)}`;
    }
    update(first);
    return { row, update };
  }

  function toggleFavorite({ result, review }: Entry) {
    library.update(({ reviews }) => {
      if (!hasRoomFor(reviews, result.key)) return false;
      reviews.set(result.key, { ...readReview(reviews.get(result.key)), favorite: !review.favorite });
    });
  }

  /** Shows a view instead of the list, until the owner goes back. */
  function putInFront(view: NonNullable<typeof inFront>) {
    inFront?.leave();
    inFront = view;
    fill(node, view.node);
    view.node.querySelector<HTMLElement>('button')?.focus();
  }

  function backToList() {
    const from = inFront?.id ?? '';
    inFront?.leave();
    inFront = undefined;
    fill(node, empty, content);
    paint();
    (shownRows.get(from)?.querySelector<HTMLElement>('.ns-row button:last-child') ?? search).focus();
  }

  function openReview({ id, result }: Entry) {
    putInFront({ id, ...reviewView(room, conversation, actions, result, backToList) });
  }

  function openComparison() {
    if (canCompare(chosen())) putInFront({ id: '', ...comparison(room, actions, chosen(), backToList) });
  }

  let drawnOf: unknown[] = [];
  function paint() {
    const { cards, workspace } = conversation.state;
    const facts = [cards, workspace, library.current, library.hasFailed, inFront, all().length];
    // nothing to repaint if only something else has changed, such as a reply that is being written
    if (facts.every((fact, at) => fact === drawnOf[at])) return;
    drawnOf = facts;
    const made = conversation.state.cards.map(room.results.of);
    entries = entriesOf(all(), library.current.reviews, made);
    if (inFront) return;
    empty.hidden = !!entries.length;
    content.hidden = !entries.length;
    kinds.offer(
      entries.map(({ result }) => result.kind),
      (kind) => kindWord(kind as Result['kind']),
    );
    collections.offer(entries.map(({ review }) => review.collection).filter(Boolean), (name) => name);
    rows.show(entries);
    applyFilter();
    paintSelection();
    say(trouble, library.hasFailed ? t('cr_wr_save_failed') : '');
  }

  return {
    node,
    paint,
    /** Whether a review or a comparison is open, which a new result must not replace. */
    isBusy: () => !!inFront,
    leave: () => inFront?.leave(),
  };
}
