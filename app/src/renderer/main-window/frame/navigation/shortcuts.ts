// The window's shortcuts: one table for the keys and for the sheet that lists them.
import { closeMenu } from '../../../controls/floating-menu.ts';
import { $ } from '../../../shared/element.ts';
import { isComposing } from '../../../shared/keys.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { destinations, isDialogOpen, type DestinationId } from '../../ground/layout/index.ts';
import { updateState } from '../../ground/notices/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { closeNavMenu } from './destinations-menu.ts';
import { runChoice } from './run-choice.ts';
import { keysOf } from './shortcut-keys.ts';

export interface Shortcut {
  keys: string;
  /** Other keys that do the same. */
  also?: string[];
  words: WordKey;
  /** Missing where the composer or the shell takes the keys. */
  choice?: DestinationId | (() => unknown);
  /** Also on the sign-in view and over a dialog. */
  everywhere?: boolean;
}

const SHORTCUTS: Shortcut[] = [
  { keys: 'MOD+N', words: 'new_chat', choice: 'btn-new-chat' },
  { keys: 'MOD+K', also: ['MOD+Shift+K'], words: 'kb_palette', choice: 'btn-commands' },
  { keys: 'MOD+L', words: 'kb_focus', choice: () => $('input').focus() },
  { keys: 'MOD+Shift+T', words: 'team_live_title', choice: 'btn-team-live' },
  { keys: 'MOD+1', words: 'agents', choice: 'btn-agents-home' },
  { keys: 'MOD+2', words: 'apps_title', choice: 'btn-apps-home' },
  { keys: 'MOD+,', words: 'settings', choice: 'btn-settings' },
  { keys: 'Enter', words: 'kb_send' },
  { keys: 'Shift+Enter', words: 'kb_newline' },
  { keys: 'MOD+=', words: 'kb_zoom_in' },
  { keys: 'MOD+-', words: 'kb_zoom_out' },
  { keys: 'MOD+0', words: 'kb_zoom_reset' },
  { keys: 'MOD+/', also: ['F1'], words: 'kb_help', choice: 'btn-shortcuts', everywhere: true },
  { keys: 'MOD+Shift+F', words: 'nav_kb_search_all', choice: 'btn-search-conversations' },
  { keys: 'Alt+↓', words: 'nav_kb_next_agent', choice: () => stepAgent(1) },
  { keys: 'Alt+↑', words: 'nav_kb_prev_agent', choice: () => stepAgent(-1) },
  { keys: 'MOD+\\', words: 'split_kb', choice: 'btn-split' },
];

export function workingShortcuts(): Shortcut[] {
  return SHORTCUTS.filter(({ choice }) => typeof choice !== 'string' || destinations.has(choice));
}

/** They are heard on the way down, so that a list or the composer doesn't also act on the arrow of Alt+↓. */
export function startShortcuts() {
  document.addEventListener('keydown', onKey, { capture: true });
}

function onKey(event: KeyboardEvent) {
  if (isComposing(event) || updateState()?.required) return; // nothing leads past the gate
  const pressed = keysOf(event);
  if (isTaken(event.target, pressed)) return;
  const { choice, everywhere } =
    workingShortcuts().find(({ keys, also }) => keys === pressed || also?.includes(pressed)) ?? {};
  if (!choice || (!everywhere && (isDialogOpen() || !$('view-main').checkVisibility()))) return;
  event.preventDefault();
  event.stopPropagation();
  closeMenu();
  closeNavMenu();
  void runChoice(choice);
}

/** A part of a screen may use some keys for itself while the focus is in it: `data-own-keys="MOD+K"`. */
const isTaken = (target: EventTarget | null, pressed: string) =>
  target instanceof Element &&
  !!target.closest<HTMLElement>('[data-own-keys]')?.dataset.ownKeys?.split(' ').includes(pressed);

/** In the sidebar's order, round at both ends. Those it doesn't draw just now come last. */
function stepAgent(delta: 1 | -1) {
  const { manager, agents } = state.roster;
  const listed = agents.map(({ agent }) => agent.id);
  const drawn = [...$('agent-list').querySelectorAll<HTMLElement>('[data-agent]')]
    .map(({ dataset }) => dataset.agent)
    .filter((id) => id && listed.includes(id));
  const order = [...new Set([manager?.agent_id, ...drawn, ...listed])].filter(Boolean);
  const next = order.at((order.indexOf(place.agentId) + delta) % order.length);
  return next && selectAgent(next);
}
