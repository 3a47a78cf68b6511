// The four permission modes, for views in which the owner chooses one: names, colours, rows, duration of a bypass.
import { BYPASS_HOURS, type PermissionMode } from '../../../../shared/records/permission.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { formatNumber } from '../../../words/figures.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { permissionMode, policy } from '../policy/index.ts';
import { timeLeftText } from './time-left.ts';

/** Called with the chosen mode. `hours` is how long a bypass lasts; 0 means until it is switched off. */
export type ChooseMode = (mode: PermissionMode, hours?: number) => unknown;

/** The `data-tone` of each mode, which colours its `.mode-dot` and the button in the chat's head. */
export const MODE_TONE: Record<PermissionMode, string> = {
  ask: '',
  accept_edits: 'blue',
  bypass: 'amber',
  read_only: 'green',
};

const DURATIONS = [
  [BYPASS_HOURS.short, () => t('perm_bypass_1h')],
  [BYPASS_HOURS.long, () => withLongBypass('perm_bypass_length')],
  [0, () => t('perm_bypass_until_off')],
] as const;

/** The text of `key`. If the text says how long a bypass lasts, the longer of the two durations is filled in. */
export const withLongBypass = (key: WordKey) => tf(key, { hours: formatNumber(BYPASS_HOURS.long) });

export const modeName = (mode: PermissionMode) => t(`perm_mode_${mode}`);
export const modeDescription = (mode: PermissionMode) => t(`perm_mode_${mode}_desc`);

/** Milliseconds until the bypass ends. Undefined if no bypass is active or the bypass has no end. */
export function bypassLeft(): number | undefined {
  const until = policy()?.bypass_until;
  return permissionMode() === 'bypass' && until ? until - Date.now() : undefined;
}

/** The text that says until when the bypass lasts; empty unless a bypass is active. */
export function bypassUntilText(): string {
  if (permissionMode() !== 'bypass') return '';
  const left = bypassLeft();
  return left === undefined ? t('perm_bypass_forever') : tf('perm_bypass_left', { time: timeLeftText(left) });
}

/** Adds a radio item for the mode to `host`. The one for bypass unfolds durations to choose from. */
export function modeRow(mode: PermissionMode, host: HTMLElement, choose: ChooseMode): HTMLButtonElement {
  const row = button('list-row mode-row', undefined, () => choose(mode));
  row.role = host.role === 'menu' ? 'menuitemradio' : 'radio';
  row.ariaChecked = String(mode === permissionMode());
  Object.assign(row.dataset, { mode, tone: MODE_TONE[mode] });
  const words = el('span', 'mode-words');
  words.append(
    el('span', 'mode-name', () => modeName(mode)),
    el('span', 'mode-desc', () => modeDescription(mode)),
  );
  row.append(el('span', 'mode-dot'), words, iconEl('check', 14));
  host.append(row);

  if (mode === 'bypass') {
    const lengths = host.appendChild(bypassDurations(choose));
    lengths.hidden = true;
    row.onclick = () => (lengths.hidden = !lengths.hidden);
  }
  return row;
}

/** Marks the current mode among the rows in `host`. The focus and unfolded durations stay. */
export function markModeInForce(host: HTMLElement) {
  for (const row of host.querySelectorAll<HTMLElement>('.mode-row'))
    row.ariaChecked = String(row.dataset.mode === permissionMode());
}

function bypassDurations(choose: ChooseMode): HTMLElement {
  const line = el('div', 'mode-durations');
  line.role = 'group';
  for (const [hours, words] of DURATIONS) {
    const length = button('tiny-btn', words, () => choose('bypass', hours));
    length.dataset.hours = String(hours);
    line.append(length);
  }
  return line;
}
