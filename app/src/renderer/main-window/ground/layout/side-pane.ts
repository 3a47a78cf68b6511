// The column beside the conversation. Its tabs show what the agent has made, the agent's browser, and what other
// features open there.
import { iconButton } from '../../../controls/icon-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, button, el, type Words } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { t } from '../../../words/lookup.ts';
import { makeGrip, type Grip } from './grip.ts';
import { onMainArea, widthFor } from './main-area.ts';
import { returnFocus } from './return-focus.ts';
import { onPanelLeave } from './workspace-pane.ts';

export interface SideTab {
  id: string;
  /** The tab's name. If the tab is already open, its title and icon stay as they are. */
  title: Words;
  icon?: string;
}

const MIN = 300;
const MAX = 960;
const WINDOW_MIN = 820;
const WIDTH_KEY = 'qv.sidePane.width';
const builtIn = ['made', 'browser'];

const tabs = new Map<string, { button: HTMLElement; body: HTMLElement }>();
const neighbours: (() => number)[] = [];
const changed = listeners();
let built: { pane: HTMLElement; strip: HTMLElement; grip: Grip; browserNote: HTMLElement } | undefined;
let current = 'made';
let isOpen = false;
let cameFrom: Element | null = null;

export const sidePane = {
  isOpen: () => isOpen,
  /** The current tab, even while the pane is closed. */
  tab: () => current,
  /** True if the pane is open on this tab. */
  shows: (id: string) => isOpen && current === id,
  /** Whether there is room for the side pane. In a narrow window, views open as a panel in place of the chat. */
  hasRoom: () => innerWidth >= WINDOW_MIN,
  /** True if the tab of the agent's browser has something to show. */
  hasLiveView: () => Boolean(built?.browserNote.classList.contains('hidden')),
  /** The body of an existing tab. Doesn't open anything. */
  bodyOf: (id: string): HTMLElement | undefined => tabs.get(id)?.body,
  /** Adds a listener, called when the pane opens or closes, or another tab comes to the front. */
  onChange: changed.add,
  show,
  hide,

  /**
   * Announces another pane beside the chat. `needs` returns the smallest width of pane and chat together, or 0 while
   * the pane is closed. If there is no room for all three, the pane opened last is shown. If that is the side pane, the
   * layout has the class `side-crowded`, and the other pane is hidden.
   */
  shareRoomWith: (needs: () => number) => void neighbours.push(needs),
  /** Call this when the width that another pane needs has changed. */
  measureRoom,
  /** Call this when another pane has opened: the side pane closes unless there is room for both. */
  closeIfCrowded: () => (isCrowded() ? hide() : measureRoom()),

  /** Opens a feature's own tab or brings it to the front. Returns the tab's body, emptied. */
  open({ id, title, icon }: SideTab): HTMLElement {
    if (!id.trim() || builtIn.includes(id)) throw new Error('sidePane.open needs its own id');
    build();
    const { body } = tabs.get(id) ?? addTab({ id, title, icon });
    body.replaceChildren();
    show(id);
    return body;
  },

  /** Focuses the current tab. Only for a tab that the owner has opened, not for one that an agent brings up. */
  takeFocus() {
    if (!isOpen || built?.pane.contains(document.activeElement)) return;
    cameFrom = document.activeElement;
    tabs.get(current)?.button.focus();
  },

  closeTab(id: string) {
    const tab = tabs.get(id);
    if (!tab || builtIn.includes(id)) return;
    tab.button.remove();
    tab.body.remove();
    tabs.delete(id);
    if (current !== id) return fitTabs();
    if (isOpen) show('made');
    else current = 'made';
  },

  /** Call this when the agent's live browser appears or disappears: its tab comes to the front, or the pane closes. */
  adoptLive(view: HTMLElement) {
    const { browserNote } = build();
    const visible = !view.classList.contains('hidden');
    browserNote.classList.toggle('hidden', visible);
    if (view.parentNode !== browserNote.parentNode) browserNote.after(view);
    if (visible) show('browser');
    else if (sidePane.shows('browser')) hide();
  },
};

function show(id = current): HTMLElement | undefined {
  const { pane } = build();
  if (sidePane.shows(id)) return sidePane.bodyOf(id);
  current = id;
  isOpen = true;
  pane.classList.remove('hidden');
  $('view-main').classList.add('side-on');
  measureRoom();
  for (const [tabId, { button, body }] of tabs) {
    const on = tabId === id;
    button.classList.toggle('on', on);
    button.ariaSelected = String(on);
    button.tabIndex = on ? 0 : -1;
    body.classList.toggle('hidden', !on);
  }
  fitTabs();
  changed.tell();
  return sidePane.bodyOf(id);
}

function hide() {
  if (!built || !isOpen) return;
  isOpen = false;
  if (built.pane.contains(document.activeElement)) returnFocus(built.pane, cameFrom);
  cameFrom = null;
  built.pane.classList.add('hidden');
  $('view-main').classList.remove('side-on');
  measureRoom();
  changed.tell();
}

function build() {
  if (built) return built;
  const pane = el('section', 'side-pane hidden');
  pane.id = 'side-pane';
  const grip = makeGrip({
    sized: pane,
    edge: 'start',
    name: () => t('side_resize'),
    storedAs: WIDTH_KEY,
    limits: () => ({ min: MIN, max: Math.min(MAX, room()) }),
    usual: 440,
    apply: (width) => (pane.style.inlineSize = `${width}px`),
    onDrag: (dragging) => pane.classList.toggle('resizing', dragging),
  });
  const strip = el('div', 'side-tabs');
  strip.role = 'tablist';
  strip.onkeydown = walkTabs;
  const head = el('header', 'side-head');
  head.append(
    strip,
    iconButton('close', () => t('side_close'), hide, 15),
  );
  pane.append(grip.element, head);
  pane.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.defaultPrevented) $('input').focus();
  });
  $('chat-pane').after(pane);

  built = { pane, strip, grip, browserNote: el('p', 'empty', () => t('side_browser_empty')) };
  addTab({ id: 'made', title: () => t('artifacts_title'), icon: 'image' }).body.append(
    el('p', 'empty', () => t('side_made_empty')),
  );
  addTab({ id: 'browser', title: () => t('side_browser'), icon: 'globe' }).body.append(built.browserNote);
  new ResizeObserver(fitTabs).observe(strip);
  window.addEventListener('desktop-language-change', () => requestAnimationFrame(fitTabs));
  window.addEventListener('resize', measureRoom);
  onMainArea(() => queueMicrotask(measureRoom)); // after the other panes have reacted
  onPanelLeave(() => sidePane.shows('made') && hide());
  return built;
}

function measureRoom() {
  $('view-main').classList.toggle('side-crowded', isCrowded());
  if (isOpen) built?.grip.paint();
}

const mainWidth = () => innerWidth - $('sidebar').offsetWidth;

const neighboursNeed = () => Math.max(0, ...neighbours.map((needs) => needs()));

const isCrowded = () => isOpen && neighboursNeed() > 0 && mainWidth() - neighboursNeed() < MIN;

function room() {
  const others = Math.max(widthFor('chat'), isCrowded() ? 0 : neighboursNeed());
  return Math.min(innerWidth * 0.6, mainWidth() - others);
}

function addTab({ id, title, icon = 'file' }: SideTab) {
  const { pane, strip } = build();
  const tab = {
    button: button('ghost side-tab', undefined, () => show(id)),
    body: el('div', 'side-body hidden'),
  };
  tab.button.append(iconEl(icon, 14), el('span', '', title));
  const name = typeof title === 'string' ? () => title : title;
  nameControl(tab.button, name);
  Object.assign(tab.button, { role: 'tab', tabIndex: -1, ariaControlsElements: [tab.body] });
  Object.assign(tab.body, { role: 'tabpanel', ariaLabelledByElements: [tab.button] });
  tab.button.dataset.tab = tab.body.dataset.tab = id;
  strip.append(tab.button);
  pane.append(tab.body);
  tabs.set(id, tab);
  return tab;
}

/** Shows only the open tab's name if there isn't room for the names of all tabs. */
function fitTabs() {
  if (!built || !isOpen) return;
  const { strip } = built;
  strip.classList.remove('tight');
  strip.classList.toggle('tight', strip.scrollWidth > strip.clientWidth);
  tabs.get(current)?.button.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

function walkTabs(event: KeyboardEvent) {
  const ids = [...tabs.keys()];
  const at = ids.indexOf(current);
  const forward = getComputedStyle(event.target as Element).direction === 'rtl' ? -1 : 1;
  const next = { ArrowRight: at + forward, ArrowLeft: at - forward, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  show(ids.at(next % ids.length));
  tabs.get(current)?.button.focus();
}
