// The window's shortcuts: one table for the keys and for the sheet that lists them.
import type { PlacedPageName } from '../../../../shared/page-rect.ts';
import { isOwnKey, keysOf, type KeyPress, type WindowKey } from '../../../../shared/shortcut-keys.ts';
import { closeMenu } from '../../../controls/floating-menu.ts';
import { $ } from '../../../shared/element.ts';
import { holdFirst, holdKeys } from '../../../shared/held-keys.ts';
import { isComposing } from '../../../shared/keys.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import {
  destinations,
  isDialogOpen,
  isOverlayOpen,
  onOverlays,
  type DestinationId,
} from '../../ground/layout/index.ts';
import { updateState } from '../../ground/notices/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { closeNavMenu } from './destinations-menu.ts';
import { choicesRun, runChoice } from './run-choice.ts';

interface Choice {
  keys: WindowKey;
  /** Other keys that do the same. */
  also?: WindowKey[];
  choice: DestinationId | (() => unknown);
  /** Also on the sign-in view and over a dialog. */
  everywhere?: boolean;
}
/** The composer, the conversation or the shell takes these keys. */
interface TakenElsewhere {
  keys: string;
  also?: undefined;
  choice?: undefined;
  everywhere?: undefined;
}
export type Shortcut = (Choice | TakenElsewhere) & { words: WordKey };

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
  { keys: 'F6', words: 'kb_next_part' },
  { keys: '↑+↓', words: 'kb_messages' },
];

export function workingShortcuts(): Shortcut[] {
  return SHORTCUTS.filter(({ choice }) => typeof choice !== 'string' || destinations.has(choice));
}

/** Longer than the other page holds them. It may be gone, and tell nothing any more. */
const mostLateMs = 5000;

/** They are heard on the way down, so that a list or the composer doesn't also act on the arrow of Alt+↓. */
export function startShortcuts() {
  document.addEventListener('keydown', onKey, { capture: true });
  // the keys come here one after the other, also those that the other page still had
  let release = () => {};
  qv2.onShortcut((press, from) => {
    release();
    release = holdKeys();
    setTimeout(release, mostLateMs);
    void pressedElsewhere(press, from);
  });
  qv2.onLateKeys((presses) => {
    holdFirst(presses);
    release();
  });
}

function onKey(event: KeyboardEvent) {
  if (isComposing(event) || isOwnKey(event.target, keysOf(event)) || !act(event)) return;
  event.preventDefault();
  event.stopPropagation();
}

/** Nothing when the press is no shortcut now. */
function act(press: KeyPress): Promise<void> | undefined {
  if (updateState()?.required) return undefined; // nothing leads past the gate
  const pressed = keysOf(press);
  const isPressed = ({ keys, also = [] }: Shortcut) => [keys, ...also].includes(pressed);
  const { choice, everywhere } = workingShortcuts().find(isPressed) ?? {};
  if (!choice || (!everywhere && (isDialogOpen() || !$('view-main').checkVisibility()))) return undefined;
  closeMenu();
  closeNavMenu();
  return runChoice(choice);
}

/**
 * The owner was in another page, whose keys have come here with the press. When it only opened a palette or a sheet, and
 * that closes without a choice, they go back.
 */
async function pressedElsewhere(press: KeyPress, from: PlacedPageName | '') {
  const focused = document.activeElement;
  await act(press);
  if (!from || !isOverlayOpen()) return;
  const choices = choicesRun();
  const stop = onOverlays(() => {
    if (isOverlayOpen()) return;
    stop();
    // by then the focus has been given back
    setTimeout(() => {
      if (choices === choicesRun() && document.activeElement === focused) void qv2.focusPage(from);
    });
  });
}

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
