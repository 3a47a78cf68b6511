// What the palette lists, and what a search keeps of it.
import type { Agent } from '../../../../shared/records/basics.ts';
import { SCREENS } from '../../../screens/registry.ts';
import { joined } from '../../../words/figures.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { searchable } from '../../../words/searchable.ts';
import type { DestinationId } from '../../ground/layout/index.ts';
import { DESTINATIONS } from './destination-rows.ts';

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

const command = (choice: DestinationId, label: WordKey, picture: string, aliases: string) => ({
  choice,
  label: () => t(label),
  picture,
  aliases,
});

export const NEW_CONVERSATION = command('btn-new-chat', 'new_chat', 'plus', 'new conversation chat');

export const COMMANDS = [
  command('btn-shortcuts', 'kb_help', 'list', 'shortcuts keyboard'),
  command('btn-search-agents', 'agents', 'team', 'agents teams'),
  command('btn-switching', 'sw_title', 'layers', 'switching scan'),
  command('btn-apps-home', 'apps_title', 'grid', 'apps studio'),
  command('btn-build-system', 'build_system', 'layers', 'build studio'),
  command('btn-create-image', 'create_image', 'image', 'image'),
  command('btn-connections', 'plugins_title', 'plug', 'plugins mcp connections'),
  command('btn-inbox', 'waiting_title', 'bell', 'approvals'),
  command('btn-diagnostics', 'diagnostics', 'gauge', 'diagnostics'),
  command('btn-conversation-archive', 'arch_title', 'clock', 'archive archived restore conversations'),
  command('btn-settings', 'settings', 'gear', 'settings preferences account notifications language'),
];

/** The menu's rows and the screens that have none, but for what a command has the name of. */
export function placeEntries(): PaletteEntry[] {
  const inMenu = DESTINATIONS.flatMap(({ heading, rows }) =>
    rows.map(({ id, label, icon }) => ({ ...command(id, label, icon, ''), group: heading })),
  );
  const screens = Object.values(SCREENS).flatMap(({ button, title, unlisted }) =>
    button && !unlisted ? [command(button, title, 'display', '')] : [],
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
