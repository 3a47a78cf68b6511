// The floating toolbar, to choose the view, the agents' pictures and the arrangement of the cards (`Shape`), to search
// and to filter. Other features add buttons to the two lists below.
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { isComposing } from '../../shared/keys.ts';
import { FACES, facesChanged, setFaces, type FaceMode } from '../card-parts/faces.ts';
import { involvedSet, isFiltering, matcher, normQ } from '../live-model/matching.ts';
import { layoutNow } from '../live-model/board.ts';
import { BUCKETS, bucketOf, type Bucket } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { shapesChanged, setShape } from '../team-view/team-view.ts';
import { offeredShapes, TW } from '../team-view/wall-state.ts';
import { t, tKey } from '../words/words.ts';
import { currentView, offeredViews, setView, shownView, viewChanged, type ViewName } from './views.ts';

type Filter = 'all' | Bucket;

const filters: Filter[] = ['all', ...BUCKETS];
const chips = new Map<Filter, { button: HTMLButtonElement; count: HTMLElement }>();

/** Buttons shown right after those for the arrangement of the cards. */
export const shapeActs: HTMLElement[] = [];
/** Buttons at the beginning of the toolbar, in this order. */
export const toolbarActs: HTMLElement[] = [];

export const IS_MAC = /Mac|iPhone|iPad/.test(navigator.platform);
export const hasShortcutKey = ({ ctrlKey, metaKey }: KeyboardEvent) =>
  IS_MAC ? metaKey && !ctrlKey : ctrlKey && !metaKey;

const field = h('input', {
  id: 'q',
  type: 'search',
  autocomplete: 'off',
  spellcheck: 'false',
  enterkeyhint: 'search',
});
const matchCount = h('span.count', { hidden: true });
const clearButton = h('button.ghost.tiny-btn', { type: 'button', hidden: true });

export const focusSearch = () => field.focus();

export function buildToolbar({ openPalette }: { openPalette(): void }) {
  const group = (label: string, ...buttons: HTMLElement[]) =>
    h('.segmented', { role: 'group', 'aria-label': label }, ...buttons);
  const choice = (word: string, choose: () => void) =>
    h('button', { type: 'button', 'aria-pressed': 'false', onclick: choose }, word);
  const press = (buttons: Map<string, HTMLElement>, name: string | undefined) => {
    for (const [own, button] of buttons) button.ariaPressed = String(own === name);
  };

  const views = new Map<string, HTMLElement>(
    offeredViews().map((name: ViewName) => [name, choice(tKey(`v_${name}`), () => setView(name))]),
  );
  /** Focuses the current view's button if nothing has the focus, so that Tab starts from a visible place. */
  function begin() {
    if (document.hasFocus() && document.activeElement === document.body)
      views.get(shownView() ?? '')?.focus({ preventScroll: true });
  }
  addEventListener('focus', begin);
  viewChanged.add((name) => {
    press(views, name);
    begin();
  });

  const faces = new Map<string, HTMLElement>(
    (['people', 'ai'] satisfies FaceMode[]).map((mode) => [
      mode,
      choice(tKey(`fc_${mode}`), () => setFaces(mode)),
    ]),
  );
  const pressFaces = () => press(faces, FACES.mode);
  facesChanged.add(pressFaces);
  pressFaces();

  const shapes = h('.segmented.shapes', {
    role: 'group',
    'aria-label': t('shapeLbl'),
    title: t('shapeHint'),
  });
  function paintShapes() {
    const offered = offeredShapes();
    if (shapes.childElementCount !== offered.length)
      fill(shapes, ...offered.map((shape) => choice(tKey(`sh_${shape}`), () => setShape(shape))));
    press(new Map(offered.map((shape, at) => [shape, shapes.children[at] as HTMLElement])), TW.shape);
  }
  shapesChanged.add(paintShapes);
  paintShapes();

  const palette = h(
    'button.ghost.tiny-btn.kbd',
    { type: 'button', title: t('palTitle'), onclick: () => openPalette() },
    IS_MAC ? '⌘K' : 'Ctrl K',
  );
  fill(
    $('toolbar'),
    toolbarActs.length > 0 && h('.acts', ...toolbarActs),
    views.size > 1 && group(t('viewLbl'), ...views.values()),
    group(t('facesLbl'), ...faces.values()),
    shapes,
    ...shapeActs,
    searchBox(palette),
    h('.chips', { role: 'group', 'aria-label': t('filters') }, ...filters.map(filterChip)),
  );
}

function filterChip(filter: Filter) {
  const count = h('span.count');
  const choose = () => {
    S.filter = S.filter === filter ? 'all' : filter;
    pressFilter();
    layoutNow();
    currentView()?.refit?.();
  };
  const button = h(
    'button.chip-btn',
    { type: 'button', class: `b-${filter}`, 'aria-pressed': String(filter === S.filter), onclick: choose },
    filter !== 'all' && ico(filter),
    tKey(`f_${filter}`),
    count,
  );
  chips.set(filter, { button, count });
  return button;
}

const pressFilter = () =>
  chips.forEach(({ button }, filter) => (button.ariaPressed = String(filter === S.filter)));

function searchBox(palette: HTMLElement) {
  let typing: ReturnType<typeof setTimeout> | undefined;
  field.placeholder = field.ariaLabel = t('search');
  field.oninput = () => {
    clearTimeout(typing);
    typing = setTimeout(() => search(field.value), 130);
  };
  field.onkeydown = (event) => {
    if (isComposing(event)) return;
    if (event.key === 'Enter') {
      clearTimeout(typing);
      if (field.value !== S.query) search(field.value); // Enter may come before the typing delay is over
      currentView()?.focusFirst?.();
    } else if (event.key === 'Escape') clearSearch();
    else return;
    event.stopPropagation();
  };
  fill(clearButton, ico('close'));
  clearButton.ariaLabel = clearButton.title = t('clear');
  clearButton.onclick = () => {
    clearSearch();
    field.focus();
  };
  return h('.search', ico('search'), field, matchCount, clearButton, palette);
}

function search(text: string) {
  S.query = text;
  clearButton.hidden = text === '';
  layoutNow();
  if (text) currentView()?.refit?.();
}

function clearSearch() {
  field.value = '';
  search('');
  currentView()?.refit?.();
}

function write(element: HTMLElement, text: string) {
  if (element.textContent !== text) element.textContent = text;
}

function hide(element: HTMLElement, hidden: boolean) {
  if (element.hidden !== hidden) element.hidden = hidden;
}

export function updateCounts() {
  const all = S.vis.length;
  const counts = new Map<Filter, number>([['all', all]]);
  for (const { id } of S.vis) {
    const bucket = bucketOf(statusOf(agentKey(id)));
    counts.set(bucket, (counts.get(bucket) ?? 0) + 1);
  }
  const of = (filter: Filter) => counts.get(filter) ?? 0;
  const [working, attention] = [of('working'), of('attention')];
  const totals = [
    t('na_teamN', { n: all }),
    `${working} ${t('workingLbl', { n: working })}`,
    `${attention} ${t('attentionLbl', { n: attention })}`,
  ];
  write($('totals'), totals.join(' · '));
  for (const [filter, { button, count }] of chips) {
    write(count, String(of(filter)));
    const isRare = filter === 'ongoing' || filter === 'error';
    hide(button, isRare && !of(filter) && S.filter !== filter);
  }

  const matches = S.vis.filter(matcher({ departments: shownView() !== 'map' })).length;
  hide(matchCount, normQ(S.query) === '');
  write(matchCount, matchCount.hidden ? '' : t('found', { n: matches }));
  paintEmpty(matches);
}

/** Makes what is shown in place of the cards while the team has no agents. */
let firstRun = (): HTMLElement => h('p', t('empty'));
export const offerFirstRun = (invitation: typeof firstRun) => void (firstRun = invitation);

function paintEmpty(matches: number) {
  // agents at work are shown whatever the filter, except the agent manager, which has no card
  const showsWork = [...involvedSet()].some((id) => !S.hidden.has(id));
  const state = isFiltering() && !matches && !showsWork ? 'no-match' : S.vis.length ? '' : 'first-run';
  const empty = $('empty');
  if ((empty.dataset.state ?? '') === state && !empty.hidden === (state !== '')) return;
  empty.dataset.state = state;
  empty.hidden = state === '';
  if (state === 'first-run') fill(empty, firstRun());
  else if (state)
    fill(empty, h('p', t('noMatch')), h('button', { type: 'button', onclick: showAll }, t('clear')));
}

function showAll() {
  S.filter = 'all';
  pressFilter();
  clearSearch();
}
