// Panels that list agents wait for the roster: without it, the business would seem to have no agents.
import { panelRead } from '../../../controls/panel-read.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { openPanel } from '../../ground/layout/index.ts';
import { state } from '../../ground/window-state.ts';

/** Calls `open` once the roster was read. Until then the panel `key` shows that it is loading, or why that failed. */
export function openWithRoster(key: WordKey, open: () => unknown) {
  if (state.roster.read) return open();
  const { node, read } = panelRead({ name: key, content: null, load: readTeam, paint: open });
  openPanel(key).append(node);
  return read();
}
