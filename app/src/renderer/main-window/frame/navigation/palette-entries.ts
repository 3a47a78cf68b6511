// What the palette lists, and what a search keeps of it.
import type { Agent } from '../../../../shared/records/basics.ts';
import { commandOf, destinationIds, menuGroups, type DestinationId } from '../../../commands.ts';
import { SCREENS } from '../../../screens/registry.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';

export interface PaletteEntry {
  label: () => string;
  /** Stands behind the label, more quietly. */
  detail?: () => string;
  /** An icon's name, or the agent whose picture stands there. */
  picture: string | Agent;
  /** More words that find it. */
  aliases: string;
  group?: WordKey;
  /** Listed only for a search, so that the palette opens short. */
  searchedOnly?: true;
  choice: DestinationId | (() => unknown);
}

const entryOf = (id: DestinationId, picture = commandOf(id).icon): PaletteEntry => ({
  choice: id,
  label: () => t(commandOf(id).label),
  picture,
  aliases: commandOf(id).palette?.[1] ?? '',
});

/** What is listed before anything is typed: "New conversation" first of all, the others below people and places. */
export const COMMANDS = destinationIds
  .flatMap((id) => {
    const [place] = commandOf(id).palette ?? [];
    return place === undefined ? [] : [{ ...entryOf(id), place }];
  })
  .sort((one, other) => one.place - other.place);

/** The menu's rows and the screens that have none, but for what a command has the name of. */
export function placeEntries(): PaletteEntry[] {
  const inMenu = menuGroups.flatMap(({ heading, rows }) =>
    rows.map(({ id }) => ({ ...entryOf(id), group: heading })),
  );
  const screens = Object.values(SCREENS).flatMap(({ button, unlisted }) =>
    unlisted ? [] : [entryOf(button, 'display')],
  );
  const named = new Set(COMMANDS.map(({ label }) => label()));
  return [...inMenu, ...screens]
    .filter(({ label }) => !named.has(label()) && named.add(label()))
    .map((place) => ({ ...place, searchedOnly: true }));
}

/** What matches keeps its place: a hand that knows the way finds the same entry first every time. */
export function findEntries(entries: PaletteEntry[], searchText: string): PaletteEntry[] {
  const query = searchable(searchText).trim();
  if (!query) return entries.filter(({ searchedOnly }) => !searchedOnly);
  const words = ({ label, detail }: PaletteEntry) => joined(label(), detail?.() ?? '');
  return entries.filter((entry) => searchable(`${words(entry)} ${entry.aliases}`).includes(query));
}
