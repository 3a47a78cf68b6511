// The entries of the sidebar's menus, built from the current arrangement each time a menu opens.
import type { Agent } from '../../../../../shared/records/basics.ts';
import {
  aliasOf,
  deleteSection,
  hasRoomForSection,
  listOf,
  moveAgent,
  putSectionBefore,
  setAlias,
  setSort,
  SIDE_GROUPS,
  SIDE_MAIN,
  SIDE_PINNED,
  SIDE_SORTS,
  sortOf,
  unpin,
  without,
  type LayoutChange,
} from '../../../../../shared/records/sidebar-layout.ts';
import type { MenuEntry, MenuItem } from '../../../../controls/floating-menu.ts';
import { t } from '../../../../words/lookup.ts';
import { shownLinks } from './menu-links.ts';
import { newSection, renameAgentInSidebar, renameSection } from './naming.ts';
import { sideChanged, sideLayout } from './open-layout.ts';

export function agentMenu(agent: Agent): MenuItem[] {
  const { id } = agent;
  const now = sideLayout();
  const lists = [{ id: SIDE_MAIN, name: t('agents') }, ...now.sections];
  return [
    now.pinned.includes(id)
      ? entry(t('nav_unpin'), (layout) => unpin(layout, id))
      : entry(t('nav_pin'), (layout) => moveAgent(layout, id, SIDE_PINNED)),
    { label: t('side_display_name'), run: () => renameAgentInSidebar(agent) },
    aliasOf(now, id) !== '' && entry(t('side_clear_name'), (layout) => setAlias(layout, id, '')),
    'divider',
    { heading: t('side_move_to') },
    ...lists.map((list) =>
      choice(list.name, listOf(now, id) === list.id, (layout) => moveAgent(layout, id, list.id)),
    ),
    { ...newSectionEntry(id), indent: true },
  ];
}

export function sectionMenu(id: string): MenuItem[] {
  const ids = sideLayout().sections.map((section) => section.id);
  const before = ids[ids.indexOf(id) - 1] ?? '';
  const after = ids[ids.indexOf(id) + 1] ?? '';
  return [
    { label: t('side_section_rename'), run: () => renameSection(id) },
    { ...entry(t('side_section_up'), (layout) => putSectionBefore(layout, id, before)), disabled: !before },
    { ...entry(t('side_section_down'), (layout) => putSectionBefore(layout, after, id)), disabled: !after },
    { ...entry(t('side_section_delete'), (layout) => deleteSection(layout, id)), danger: true },
    ...sortEntries(id),
  ];
}

export function mainListMenu(): MenuItem[] {
  return [newSectionEntry(), ...sortEntries(SIDE_MAIN)];
}

export function viewMenu(): MenuItem[] {
  const { group_by, nest } = sideLayout();
  return [
    newSectionEntry(),
    'divider',
    { heading: t('side_group_by') },
    ...SIDE_GROUPS.map((grouping) =>
      choice(t(`side_group_${grouping}`), grouping === group_by, (layout) => (layout.group_by = grouping)),
    ),
    'divider',
    { ...entry(t('side_nest'), (layout) => (layout.nest = !nest)), checked: nest },
    ...linkEntries(),
    'divider',
    { hint: t('side_ask_hint') },
  ];
}

function sortEntries(list: string): MenuItem[] {
  const current = sortOf(sideLayout(), list);
  return [
    'divider',
    { heading: t('side_sort') },
    ...SIDE_SORTS.map((sort) =>
      choice(t(`side_sort_${sort}`), sort === current, (layout) => setSort(layout, list, sort)),
    ),
  ];
}

function linkEntries(): MenuItem[] {
  const { nav_order, nav_hidden } = sideLayout();
  const links = shownLinks().map(({ name, label }) => {
    const isShown = !nav_hidden.includes(name);
    return choice(label, isShown, (layout) => {
      layout.nav_hidden = [...without(layout.nav_hidden, name), ...(isShown ? [name] : [])];
    });
  });
  if (!links.length) return [];
  const reset = entry(t('side_menu_reset'), (layout) =>
    Object.assign(layout, { nav_order: [], nav_hidden: [] }),
  );
  return [
    'divider',
    { heading: t('side_menu_items') },
    ...links,
    nav_order.length + nav_hidden.length > 0 && { ...reset, indent: true },
  ];
}

function newSectionEntry(agentId?: string): MenuEntry {
  return {
    label: t('side_new_section'),
    run: () => newSection(agentId),
    disabled: !hasRoomForSection(sideLayout()),
  };
}

function entry(label: string, change: LayoutChange): MenuEntry {
  return { label, run: () => sideChanged(change) };
}

function choice(label: string, checked: boolean, change: LayoutChange): MenuEntry {
  return { ...entry(label, change), checked, indent: true };
}
