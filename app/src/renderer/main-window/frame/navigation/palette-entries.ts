// The entries of the command palette, and the search through them.
import type { Agent } from '../../../../shared/records/basics.ts';
import { commandOf, destinationIds, menuGroups, type DestinationId } from '../../../commands.ts';
import { SCREENS } from '../../../screens/registry.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { bestMatchFirst } from '../../../words/best-match.ts';
import { searchable } from '../../../words/searchable.ts';

export interface PaletteEntry {
  label: () => string;
  /** A muted text after the label. */
  detail?: () => string;
  /** The name of an icon, or an agent whose picture is shown. */
  picture: string | Agent;
  /** More words that a search finds. */
  aliases: string;
  group?: WordKey;
  /** True for an entry that is only listed in a search, which keeps the palette short at first. */
  searchedOnly?: true;
  choice: DestinationId | (() => unknown);
}

const entryOf = (id: DestinationId, picture = commandOf(id).icon): PaletteEntry => ({
  choice: id,
  label: () => t(commandOf(id).label),
  picture,
  aliases: commandOf(id).palette?.[1] ?? '',
});

/** The commands. Before anything is typed, the first one is above the conversations and agents, the others below. */
export const COMMANDS = destinationIds
  .flatMap((id) => {
    const [place] = commandOf(id).palette ?? [];
    return place === undefined ? [] : [{ ...entryOf(id), place }];
  })
  .sort((one, other) => one.place - other.place);

/**
 * The rows of the "···" menu, and the screens without a row there. A place with the same name as a command is left out.
 */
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

/** The matching entries: the one whose name was typed comes first, with its group. The others keep their order. */
export function findEntries(entries: PaletteEntry[], searchText: string): PaletteEntry[] {
  const query = searchable(searchText).trim();
  if (!query) return entries.filter(({ searchedOnly }) => !searchedOnly);
  const words = ({ label, detail }: PaletteEntry) => joined(label(), detail?.() ?? '');
  const found = entries.filter((entry) => searchable(`${words(entry)} ${entry.aliases}`).includes(query));
  const groups: { rows: PaletteEntry[] }[] = [];
  for (const entry of found) {
    const last = groups.at(-1)?.rows;
    if (last && last[0]?.group === entry.group) last.push(entry);
    else groups.push({ rows: [entry] });
  }
  return bestMatchFirst(groups, query, ({ label }) => label()).flatMap(({ rows }) => rows);
}
