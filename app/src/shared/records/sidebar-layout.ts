// The owner's arrangement of the sidebar, stored for each business, and the functions that change it.

export const SIDE_SORTS = ['manual', 'recent', 'name', 'created'] as const;
export const SIDE_GROUPS = ['sections', 'status', 'date', 'none'] as const;
/** Ids of two lists that are used like ids of sections: agents without a section, and pinned agents. */
export const SIDE_MAIN = 'main';
export const SIDE_PINNED = 'pinned';
export const MAX_NAME = 60;
const MAX_SECTIONS = 30;

export type Sort = (typeof SIDE_SORTS)[number];
type Grouping = (typeof SIDE_GROUPS)[number];

interface SidebarSection {
  id: string;
  name: string;
  collapsed: boolean;
  sort: Sort;
}

/** The stored arrangement. Agents change it too, so unknown values are kept, even inside maps and lists. */
export interface SidebarLayout {
  version: unknown;
  sections: SidebarSection[];
  main_sort: Sort;
  main_collapsed: boolean;
  /** Maps the id of each agent to the id of its section. */
  placement: Record<string, unknown>;
  /** Maps the id of each section, or `SIDE_MAIN`, to the ids of its agents in the order that the owner set by hand. */
  order: Record<string, unknown>;
  pinned: unknown[];
  /** Maps the ids of agents to the names that the owner gave them in the sidebar. */
  aliases: Record<string, unknown>;
  group_by: Grouping;
  nest: boolean;
  nav_order: unknown[];
  nav_hidden: unknown[];
}

/** Changes a layout in place. It may be applied again to a newer copy, so set values and never toggle them. */
export type LayoutChange = (layout: SidebarLayout) => void;

/** Makes a valid layout of any stored value. Returns the default layout for `undefined`. */
export function normalLayout(copy?: unknown): SidebarLayout {
  const raw = asRecord(copy);
  return {
    version: 1,
    ...raw,
    sections: asList(raw.sections).flatMap(normalSection),
    main_sort: oneOf(SIDE_SORTS, raw.main_sort) ?? 'recent',
    main_collapsed: Boolean(raw.main_collapsed),
    placement: asRecord(raw.placement),
    order: asRecord(raw.order),
    pinned: asList(raw.pinned),
    aliases: asRecord(raw.aliases),
    group_by: oneOf(SIDE_GROUPS, raw.group_by) ?? 'sections',
    nest: raw.nest !== false,
    nav_order: asList(raw.nav_order),
    nav_hidden: asList(raw.nav_hidden),
  };
}

function normalSection(entry: unknown): SidebarSection[] {
  const { id, name, collapsed, sort } = asRecord(entry);
  const shown = String(name ?? '').trim();
  if (typeof id !== 'string' || !/^sec_[a-z0-9]{1,24}$/.test(id) || !shown) return [];
  return [
    {
      id,
      name: shown.slice(0, MAX_NAME),
      collapsed: Boolean(collapsed),
      sort: oneOf(SIDE_SORTS, sort) ?? 'manual',
    },
  ];
}

const asRecord = (value: unknown): Record<string, unknown> =>
  value && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {};
const asList = (value: unknown): unknown[] => (Array.isArray(value) ? [...value] : []);
const oneOf = <Value>(known: readonly Value[], value: unknown) => known.find((one) => one === value);

export const sectionOf = (layout: SidebarLayout, id: unknown) => layout.sections.find((one) => one.id === id);

/** The id of an agent's section, even while it is pinned. `SIDE_MAIN` if it has none. */
export const listOf = (layout: SidebarLayout, agentId: string) =>
  sectionOf(layout, layout.placement[agentId])?.id ?? SIDE_MAIN;

export const sortOf = (layout: SidebarLayout, list: string) =>
  sectionOf(layout, list)?.sort ?? layout.main_sort;

export const orderOf = (layout: SidebarLayout, list: string) => asList(layout.order[list]);

export function aliasOf(layout: SidebarLayout, agentId: string): string {
  const alias = layout.aliases[agentId];
  return typeof alias === 'string' ? alias : '';
}

/** Sets the name of an agent in the sidebar. An empty name removes the owner's name for it. */
export function setAlias(layout: SidebarLayout, agentId: string, name: string) {
  if (name) layout.aliases[agentId] = name;
  else delete layout.aliases[agentId];
}

export function setSort(layout: SidebarLayout, list: string, sort: Sort) {
  if (list === SIDE_MAIN) layout.main_sort = sort;
  else changeSection(layout, list, { sort });
}

export function setCollapsed(layout: SidebarLayout, list: string, collapsed: boolean) {
  if (list === SIDE_MAIN) layout.main_collapsed = collapsed;
  else changeSection(layout, list, { collapsed });
}

export function changeSection(layout: SidebarLayout, id: string, changes: Partial<SidebarSection>) {
  layout.sections = layout.sections.map((one) => (one.id === id ? { ...one, ...changes } : one));
}

export function unpin(layout: SidebarLayout, agentId: string) {
  layout.pinned = without(layout.pinned, agentId);
}

/** Moves an agent to a section, or pins it. After a pinned agent is unpinned, it is in its section again. */
export function moveAgent(layout: SidebarLayout, agentId: string, list: string) {
  if (list === SIDE_PINNED) {
    if (!layout.pinned.includes(agentId)) layout.pinned.push(agentId);
    return;
  }
  unpin(layout, agentId);
  if (sectionOf(layout, list)) layout.placement[agentId] = list;
  else delete layout.placement[agentId];
  for (const [key, ids] of Object.entries(layout.order)) {
    if (Array.isArray(ids)) layout.order[key] = without(ids, agentId);
  }
}

export const hasRoomForSection = (layout: SidebarLayout) => layout.sections.length < MAX_SECTIONS;

export function newSectionId(layout: SidebarLayout): string {
  const id = `sec_${Math.random().toString(36).slice(2, 12)}`;
  return id === 'sec_' || sectionOf(layout, id) ? newSectionId(layout) : id;
}

/**
 * Adds a section, whose name is `word` and a free number. Does nothing if there are too many sections, or if this id is
 * taken.
 */
export function addSection(layout: SidebarLayout, id: string, word: string) {
  if (!hasRoomForSection(layout) || sectionOf(layout, id)) return;
  let number = layout.sections.length + 1;
  while (layout.sections.some(({ name }) => name === `${word} ${number}`)) number++;
  layout.sections.push({ id, name: `${word} ${number}`, collapsed: false, sort: 'manual' });
  layout.group_by = 'sections';
}

export function deleteSection(layout: SidebarLayout, id: string) {
  layout.sections = layout.sections.filter((one) => one.id !== id);
  for (const [agentId, placed] of Object.entries(layout.placement)) {
    if (placed === id) delete layout.placement[agentId];
  }
  delete layout.order[id];
}

export function putSectionBefore(layout: SidebarLayout, id: string, targetId: string) {
  const [moved, target] = [sectionOf(layout, id), sectionOf(layout, targetId)];
  if (moved && target) layout.sections = putBefore(layout.sections, moved, target);
}

/** Moves an item before `target`, or to the front if `target` isn't in the list. */
export function putBefore<Item>(list: Item[], moved: Item, target: Item): Item[] {
  if (moved === target) return list;
  const others = without(list, moved);
  return others.toSpliced(Math.max(0, others.indexOf(target)), 0, moved);
}

export const without = <Item>(list: Item[], item: Item) => list.filter((one) => one !== item);
