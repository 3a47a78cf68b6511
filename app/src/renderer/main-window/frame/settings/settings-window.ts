// The settings window: the sections on one side, the rows of one section on the other, and a search through all.
// To open quickly, the first frame draws only the visible section; the others and all reads follow.
import { onOutdated } from '../../../shared/outdated.ts';
import './settings.css';
import { iconLabel } from '../../../controls/icon-label.ts';
import { iconEl } from '../../../look/icons.ts';
import { walkByArrows } from '../../../shared/arrow-keys.ts';
import { $, button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { nameField } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { isSettingsOpen, leaveTo } from './leave.ts';
import { markAllOutdated, readAll } from './read-state.ts';
import { showOnceOffered, type Row } from './row.ts';
import { isHit, searchWords } from './search.ts';
import { sections, type Section, type SectionName } from './sections/index.ts';

const lastSectionKey = 'qv.settings.section';

interface BuiltSection extends Section {
  item: HTMLElement;
  page: HTMLElement;
  /** The section's rows; undefined until they are first needed. */
  built?: Row[];
}

let built: BuiltSection[] = [];
let current: string | null = null;
let isScrolled = false;
/** Repaints the window when a row was hidden or shown, or its value has loaded: the search results may change. */
let rowChanges: MutationObserver | undefined;

/** Builds the window while the app is idle, and lays it out once, so that it opens faster later. */
export function prepareSettings() {
  built = build();
  current = storedChoice(lastSectionKey);
  paint();
  const { classList } = $('modal-settings');
  classList.remove('hidden');
  void $('settings-pane').offsetHeight;
  classList.add('hidden');
}

/** Opens `section`, or the one that the owner chose last. */
export function openSettings(section?: SectionName) {
  current = section ?? storedChoice(lastSectionKey);
  if (!isSettingsOpen()) {
    markAllOutdated();
    void framePainted().then(fillAndRead);
  }
  $('modal-settings').classList.remove('hidden');
  showCurrent();
}

function fillAndRead() {
  if (!isSettingsOpen()) return;
  built.forEach(rowsOf);
  readAll();
}

function select(name: SectionName) {
  current = name;
  storeChoice(lastSectionKey, name);
  showCurrent();
}

function showCurrent() {
  searchBox().value = '';
  paint();
  backToTop();
}

/** Scrolls the rows to the top. Touching `scrollTop` without need would force an early layout. */
function backToTop() {
  if (isScrolled) $('settings-pane').scrollTop = 0;
}

const searchBox = () => $<HTMLInputElement>('settings-search');

function paint() {
  const words = searchWords(searchBox().value);
  const listed = built.filter(isListed);
  const chosen = listed.find(({ name }) => name === current) ?? listed[0];

  for (const section of built) {
    const { item, page } = section;
    const isOpen = !words.length && section === chosen;
    item.hidden = !listed.includes(section);
    item.tabIndex = section === chosen ? 0 : -1;
    item.classList.toggle('active', isOpen);
    item.ariaSelected = String(isOpen);
    if (isOpen || words.length) rowsOf(section);
    const hasHits = markMisses(section, words);
    page.hidden = words.length ? !hasHits : !isOpen;
  }
  $('settings-pane').classList.toggle('searching', words.length > 0);
  $('settings-no-results').hidden = built.some(({ page }) => !page.hidden);
}

const isListed = (section: BuiltSection) =>
  !section.mayBeEmpty || rowsOf(section).some(({ element }) => !element.hidden);

/** Hides the rows that don't match. Returns whether any row is left. */
function markMisses({ title, built: rows = [] }: BuiltSection, words: string[]): boolean {
  const hits = rows.filter(({ element, keys }) => {
    const hit = !words.length || isHit(words, `${t(title)} ${shownText(element)}`, [title, ...keys]);
    element.classList.toggle('miss', !hit);
    return hit && !element.hidden;
  });
  return hits.length > 0;
}

function shownText(element: HTMLElement): string {
  const texts = [...element.childNodes].map((node) => {
    if (!(node instanceof HTMLElement)) return node.textContent;
    return node.hidden ? '' : shownText(node);
  });
  return texts.join(' ');
}

function build(): BuiltSection[] {
  const all = sections.map(buildSection);
  // reads the settings again when they may be outdated, for example after a change whose answer was lost
  onOutdated(() => isSettingsOpen() && readAll());
  // the names of the sections are a tab list, which is a single stop of the Tab key and known to screen readers
  const list = el('nav', 'settings-sections');
  list.role = 'tablist';
  list.ariaOrientation = 'vertical';
  list.setAttribute('aria-labelledby', 'modal-settings-title');
  for (const { item, endsGroup } of all)
    list.append(item, ...(endsGroup ? [Object.assign(el('hr'), { role: 'none' })] : []));
  walkByArrows(list, 'button:not([hidden])');
  list.addEventListener('keydown', ({ defaultPrevented }) => {
    const walkedTo = all.find(({ item }) => item === document.activeElement);
    if (defaultPrevented && walkedTo) select(walkedTo.name);
  });
  $('settings-side').append(buildSearch(), list, buildApiKeys());

  const noResults = el('p', 'empty', () => t('set_no_results'));
  noResults.id = 'settings-no-results';
  noResults.role = 'status';
  const pane = $('settings-pane');
  pane.append(...all.map(({ page }) => page), noResults);
  pane.addEventListener('scroll', () => void (isScrolled = pane.scrollTop > 0), { passive: true });

  window.addEventListener('desktop-language-change', () => isSettingsOpen() && paint());
  return all;
}

function buildSection(section: Section): BuiltSection {
  const { name, icon, title, intro } = section;
  const item = button('list-row', undefined, () => select(name));
  item.dataset.section = name;
  item.append(iconLabel(icon, () => t(title)));
  item.role = 'tab';

  const page = el('section');
  page.id = `settings-${name}-section`;
  page.role = 'tabpanel';
  page.ariaLabelledByElements = [item];
  item.setAttribute('aria-controls', page.id);
  page.append(el('h3', '', () => t(title)));
  if (intro) page.append(el('p', 'settings-intro', () => t(intro)));
  return { ...section, item, page };
}

/** Builds the section's rows when they are first needed. */
function rowsOf(section: BuiltSection): Row[] {
  if (section.built) return section.built;
  section.built = section.rows();
  rowChanges ??= new MutationObserver(paint);
  for (const { element } of section.built) {
    section.page.append(element);
    rowChanges.observe(element, { attributeFilter: ['hidden', 'data-read'] });
  }
  return section.built;
}

function buildSearch() {
  const box = Object.assign(el('input'), {
    id: 'settings-search',
    type: 'search',
    autocomplete: 'off',
    spellcheck: false,
  });
  nameField(box, () => t('set_search'));
  box.oninput = () => {
    paint();
    backToTop();
  };
  box.onkeydown = (event) => {
    if (event.key !== 'Escape' || !box.value) return;
    event.preventDefault();
    event.stopPropagation();
    showCurrent();
  };
  const place = el('label', 'settings-search');
  place.append(iconEl('search', 15), box);
  return place;
}

function buildApiKeys() {
  const way = button('list-row', undefined, () => leaveTo('btn-page-api-keys'));
  way.id = 'settings-api-keys';
  way.append(iconLabel('lock', () => t('page_api_keys')));
  showOnceOffered(way, 'btn-page-api-keys');
  return way;
}
