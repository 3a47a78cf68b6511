// A panel that names agents waits for the roster: an unread one would look like a business without agents.
import { panelRead } from '../../../controls/panel-read.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { openPanel } from '../../ground/layout/index.ts';
import { state } from '../../ground/window-state.ts';

/** Calls `open` once the roster is read. Until then the panel `key` is loading, or says why it failed. */
export function openWithTeam(key: WordKey, open: () => unknown) {
  if (state.roster.read) return open();
  const { node, read } = panelRead({ name: key, content: null, load: readTeam, paint: open });
  openPanel(key).append(node);
  return read();
}
