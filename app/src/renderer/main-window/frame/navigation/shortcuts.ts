// The window's shortcuts, in one table for the keys and for the dialog that lists them.
import type { PlacedPageName } from '../../../../shared/page-rect.ts';
import {
  isOwnKey,
  keysOf,
  windowKeys,
  type KeyPress,
  type WindowKey,
} from '../../../../shared/shortcut-keys.ts';
import { commandOf, destinationIds, type DestinationId } from '../../../commands.ts';
import { closeMenu } from '../../../controls/floating-menu.ts';
import { $ } from '../../../shared/element.ts';
import { holdFirst, holdKeys } from '../../../shared/held-keys.ts';
import { isComposing } from '../../../shared/keys.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { destinations, isDialogOpen, isOverlayOpen, onOverlays } from '../../ground/layout/index.ts';
import { updateState } from '../../ground/notices/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { closeNavMenu } from './destinations-menu.ts';
import { choicesRun, runChoice } from './run-choice.ts';

export interface Shortcut {
  keys: string;
  also?: string;
  label: WordKey;
  /** What the shortcut does. Without `choice`, the composer, the conversation or the main process handles the keys. */
  choice?: DestinationId | (() => unknown);
  everywhere?: true;
}

const OF_WINDOW: (Shortcut & { keys: WindowKey })[] = [
  ...destinationIds.flatMap((choice) => {
    const { keys, ...command } = commandOf(choice);
    return keys ? [{ ...command, keys, choice }] : [];
  }),
  { keys: 'MOD+L', label: 'kb_focus', choice: () => $('input').focus() },
  { keys: 'Alt+↓', label: 'nav_kb_next_agent', choice: () => stepAgent(1) },
  { keys: 'Alt+↑', label: 'nav_kb_prev_agent', choice: () => stepAgent(-1) },
];
const WHILE_WRITING: Shortcut[] = [
  { keys: 'Enter', label: 'kb_send' },
  { keys: 'Shift+Enter', label: 'kb_newline' },
  { keys: 'MOD+=', label: 'kb_zoom_in' },
  { keys: 'MOD+-', label: 'kb_zoom_out' },
  { keys: 'MOD+0', label: 'kb_zoom_reset' },
];

/** All shortcuts, in the order of `windowKeys`. */
const SHORTCUTS: Shortcut[] = [
  ...windowKeys.flatMap((next) => [
    ...(next === 'MOD+/' ? WHILE_WRITING : []),
    ...OF_WINDOW.filter(({ keys }) => keys === next),
  ]),
  { keys: 'F6', label: 'kb_next_part' },
  { keys: '↑+↓', label: 'kb_messages' },
];

export function workingShortcuts(): Shortcut[] {
  return SHORTCUTS.filter(({ choice }) => typeof choice !== 'string' || destinations.has(choice));
}

/** The longest that keys typed here wait for keys typed earlier in a separate page, which may have been closed. */
const mostLateMs = 5000;

/** Listens to the keys in the capture phase, so that a list or the composer doesn't also react to Alt+↓. */
export function startShortcuts() {
  document.addEventListener('keydown', onKey, { capture: true });
  // The owner may press a shortcut in a separate page, such as the live team, and go on typing. The shortcut arrives
  // here before the keys typed after it. Until these have come (`release`), keys typed in this page wait.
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

/** Runs the shortcut for this key press; undefined if there is none now. */
function act(press: KeyPress): Promise<void> | undefined {
  if (updateState()?.required) return undefined; // during a required update only the update can be used
  const pressed = keysOf(press);
  const isPressed = ({ keys, also }: Shortcut) => [keys, also].includes(pressed);
  const { choice, everywhere } = workingShortcuts().find(isPressed) ?? {};
  if (!choice || (!everywhere && (isDialogOpen() || !$('view-main').checkVisibility()))) return undefined;
  closeMenu();
  closeNavMenu();
  return runChoice(choice);
}

/**
 * Runs a shortcut pressed in a separate page. If it opens a dialog or menu, and the owner closes this without choosing
 * anything, the focus returns to the page.
 */
async function pressedElsewhere(press: KeyPress, from: PlacedPageName | '') {
  const focused = document.activeElement;
  await act(press);
  if (!from || !isOverlayOpen()) return;
  const choices = choicesRun();
  const stop = onOverlays(() => {
    if (isOverlayOpen()) return;
    stop();
    // waits until the closing dialog has returned the focus
    setTimeout(() => {
      if (choices === choicesRun() && document.activeElement === focused) void qv2.focusPage(from);
    });
  });
}

/** Opens the next or previous agent in the sidebar's order, wrapping around. Agents not shown there come last. */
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
