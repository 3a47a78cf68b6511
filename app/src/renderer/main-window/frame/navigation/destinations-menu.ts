// The "···" menu: every available place that the sidebar doesn't already show.
import { menuGroups, type DestinationRow } from '../../../commands.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { bestMatchFirst } from '../../../words/best-match.ts';
import { searchable } from '../../../words/searchable.ts';
import { destinations, onPanel, type DestinationId } from '../../ground/layout/index.ts';
import { onPlace, stillHere } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { stepInGrid } from './grid-steps.ts';
import { runChoice } from './run-choice.ts';
import { joinFieldAndRows, searchField } from './searched-rows.ts';
import { isOnSidebar } from './side-links.ts';
import { menuCount } from './waiting-count.ts';

const menu = () => $('nav-menu');
const trigger = () => $('btn-nav');
const isOpen = () => menu().matches(':popover-open');

let navAdvancedOpen = false;
let timeClockEnabled = false;

/** Prepares the "···" menu. The page's HTML lets the button open and close it. */
export function startDestinationsMenu() {
  menu().addEventListener('beforetoggle', ({ newState }) => {
    const opens = newState === 'open';
    trigger().ariaExpanded = String(opens);
    if (opens) fillMenu();
  });
  menu().onkeydown = onMenuKey;
  window.addEventListener('resize', closeNavMenu);
  setNavLabel('');
  onPanel(setNavLabel);
  const askWhenIdle = () => requestIdleCallback(() => void refreshTimeClockFeature(), { timeout: 2000 });
  whenSignedIn(askWhenIdle, { afterMainView: true });
  onPlace('business', refreshTimeClockFeature);
}

export function closeNavMenu() {
  if (!isOpen()) return;
  if (menu().contains(document.activeElement)) trigger().focus();
  menu().hidePopover();
}

/** Shows the open panel's title on the menu's button. While "Waiting for you" is open, the bell is marked too. */
function setNavLabel(titleKey: WordKey | '') {
  localize($('nav-label'), () => t(titleKey || 'nav_menu_label'));
  trigger().classList.toggle('has-destination', titleKey !== '');
  $('btn-waiting').ariaCurrent = titleKey === 'waiting_title' ? 'page' : null;
}

function fillMenu() {
  const search = searchField('nav_search');
  const list = el('div', 'nav-rows');
  search.id = 'nav-search';
  list.id = 'nav-rows';
  search.oninput = paintRows;
  joinFieldAndRows(search, list, '.nav-row');
  menu().replaceChildren(search, list);
  localize(menu(), () => t('nav_menu_label'), 'ariaLabel');
  paintRows();
  placeMenu();
  void refreshTimeClockFeature();
}

/** Places the menu below its button, inside the window, in either writing direction. */
function placeMenu() {
  const { left, bottom } = trigger().getBoundingClientRect();
  const width = Math.min(440, innerWidth - 24);
  Object.assign(menu().style, {
    width: `${width}px`,
    top: `${bottom + 8}px`,
    left: `${Math.max(12, Math.min(left, innerWidth - width - 12))}px`,
    maxHeight: `${Math.max(160, innerHeight - bottom - 24)}px`,
  });
}

function paintRows() {
  const list = $('nav-rows');
  const query = $<HTMLInputElement>('nav-search').value.trim();
  const focused = list.querySelector<HTMLElement>(':focus')?.dataset.row;
  const unfolded = navAdvancedOpen || query !== '';

  const parts = findRows(query).flatMap(({ heading, rows }) => {
    if (heading) return [el('h3', 'rows-heading', () => t(heading)), grid(rows)];
    return unfolded ? [advancedHeading(unfolded), grid(rows)] : [advancedHeading(unfolded)];
  });
  if (!parts.length) parts.push(nothingFound());
  list.replaceChildren(...parts);
  if (focused) (list.querySelector<HTMLElement>(`[data-row="${focused}"]`) ?? $('nav-search')).focus();
}

/**
 * The available rows whose name or description contains the search text, without empty groups. The group without a
 * heading has the advanced rows.
 */
function findRows(searchText: string) {
  const query = searchable(searchText).trim();
  const isFound = ({ id, label, about }: DestinationRow) =>
    isUsable(id) && [label, about].some((key) => searchable(t(key)).includes(query));
  const found = menuGroups.map(({ heading, rows }) => ({ heading, rows: rows.filter(isFound) }));
  const usual = found.map(({ heading, rows }) => ({
    heading,
    rows: rows.filter(({ advanced }) => !advanced),
  }));
  const advanced = found.flatMap(({ rows }) => rows.filter(({ advanced }) => advanced));
  return bestMatchFirst([...usual, { heading: undefined, rows: advanced }], query, ({ label }) => t(label));
}

function isUsable(id: DestinationId) {
  return destinations.has(id) && !isOnSidebar(id) && (id !== 'btn-time-clock' || timeClockEnabled);
}

function grid(rows: DestinationRow[]): HTMLElement {
  const made = el('div', 'nav-grid');
  made.append(...rows.map(navRow));
  return made;
}

function navRow({ id, icon, label, about }: DestinationRow) {
  const row = button('list-row nav-row', undefined, () => {
    closeNavMenu();
    return runChoice(id);
  });
  row.dataset.row = id;
  row.append(
    iconEl(icon, 16),
    el('span', 'row-words', () => t(label)),
  );
  if (id === 'btn-waiting') row.append(menuCount());
  // uses `title`, because our own tooltip would cover the next row while the owner moves by arrow keys
  return localize(row, () => t(about), 'title');
}

function advancedHeading(unfolded: boolean) {
  const heading = button('list-row nav-advanced mirrored', undefined, () => {
    navAdvancedOpen = !navAdvancedOpen;
    paintRows();
    if (navAdvancedOpen) $('nav-rows').querySelector('.nav-advanced')?.scrollIntoView({ block: 'start' });
  });
  heading.dataset.row = 'advanced';
  heading.ariaExpanded = String(unfolded);
  heading.append(
    el('span', '', () => t('nav_advanced')),
    iconEl('chevron', 12),
  );
  return heading;
}

function nothingFound() {
  const note = el('p', 'empty', () => t('nav_nothing'));
  note.role = 'status';
  return note;
}

function onMenuKey(event: KeyboardEvent) {
  if (isComposing(event) || event.altKey) return;
  if (event.key === 'Tab') return closeNavMenu();
  if (event.key === 'Escape') {
    event.preventDefault();
    event.stopPropagation();
    return closeNavMenu();
  }
  if (!(event.target instanceof HTMLButtonElement)) return;
  const next = stepInGrid(
    drawnLines(),
    event.target,
    event.key,
    getComputedStyle(menu()).direction === 'rtl',
  );
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function drawnLines() {
  const rows = [...menu().querySelectorAll('button')];
  const tops = new Set(rows.map(({ offsetTop }) => offsetTop));
  return [...tops].map((top) => rows.filter(({ offsetTop }) => offsetTop === top));
}

/** Asks whether the business uses the time clock. The menu opens without waiting for the answer. */
async function refreshTimeClockFeature() {
  if (!destinations.has('btn-time-clock')) return;
  const here = stillHere('business');
  const enabled = await qv2OfOpenBusiness()
    .timeClockEnabled()
    .catch(() => false);
  if (!here() || enabled === timeClockEnabled) return;
  timeClockEnabled = enabled;
  if (isOpen()) paintRows();
}
