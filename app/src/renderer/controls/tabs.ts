// A row of tabs with arrow key navigation, alone or with a panel for each tab.
import './tabs.css';
import { h, type Child } from '../shared/h.ts';
import { failedNote } from './load-notes.ts';

interface Tab {
  id: string;
  label: Child;
}

interface TabBar {
  node: HTMLElement;
  /** Selects the first tab if the id is unknown. */
  select(id: string): void;
  /** The id of the selected tab; empty before the first selection. */
  current(): string;
}

/** A row of tabs, none of which is selected at first. `onSelect` is called even for the current tab. */
export function tabBar<Item extends Tab>(
  items: Item[],
  onSelect: (item: Item, tab: HTMLElement) => void,
): TabBar {
  let current = '';
  const buttons = items.map(({ id, label }) =>
    h(
      'button.ns-tab',
      { type: 'button', role: 'tab', dataset: { tab: id }, onclick: () => select(id) },
      label,
    ),
  );
  const node = h('.ns-tabs', { role: 'tablist', onkeydown: walk }, buttons);

  function select(id: string) {
    const at = Math.max(
      0,
      items.findIndex((item) => item.id === id),
    );
    const [item, tab] = [items[at], buttons[at]];
    if (!item || !tab) return;
    current = item.id;
    for (const other of buttons) {
      other.ariaSelected = String(other === tab);
      other.tabIndex = other === tab ? 0 : -1;
    }
    onSelect(item, tab);
  }

  function walk(event: KeyboardEvent) {
    const shown = buttons.filter(({ hidden }) => !hidden);
    const at = shown.findIndex((tab) => tab === event.target);
    const step = node.matches(':dir(rtl)') ? -1 : 1;
    const next = { ArrowRight: at + step, ArrowLeft: at - step, Home: 0, End: -1 }[event.key];
    if (at < 0 || next === undefined) return;
    event.preventDefault();
    const tab = shown.at(next % shown.length);
    tab?.focus();
    tab?.click();
  }

  return { node, select, current: () => current };
}

interface PanelTab extends Tab {
  /** Draws the panel. Called once, at the tab's first selection. */
  paint(panel: HTMLElement): unknown;
}

interface Tabs extends TabBar {
  /** The panel of a tab. Undefined until the tab was selected. */
  panel(id: string): HTMLElement | undefined;
}

/** Tabs with panels, of which the first one is selected. Panels keep their state while another is shown. */
export function tabs<Item extends PanelTab>(items: Item[], onSelect?: (item: Item) => void): Tabs {
  const panels = new Map<string, HTMLElement>();
  const body = h('.ns-body');
  const bar = tabBar(items, (item, tab) => {
    for (const [id, panel] of panels) panel.hidden = id !== item.id;
    if (!panels.has(item.id)) addPanel(item, tab);
    onSelect?.(item);
  });

  function addPanel(item: Item, tab: HTMLElement) {
    const panel = body.appendChild(h('div', { role: 'tabpanel' }));
    panel.ariaLabelledByElements = [tab];
    panels.set(item.id, panel);
    try {
      item.paint(panel);
    } catch (failure) {
      reportError(failure); // one broken tab doesn't affect the others
      panel.append(failedNote(failure));
    }
  }

  const node = h('div', bar.node, body);
  bar.select('');
  return { ...bar, node, panel: (id) => panels.get(id) };
}
