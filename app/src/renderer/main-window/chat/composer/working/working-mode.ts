// How the agent works: one of the owner's permission modes, which hold for all agents, or plan mode, which is this agent's.
import type { PermissionMode } from '../../../../../shared/records/permission.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { storeChoice, storedChoice } from '../../../../shared/stored-choices.ts';
import { t } from '../../../../words/lookup.ts';
import { onPlace, place } from '../../../ground/place/index.ts';
import { onPolicyChanged, permissionMode, setPermissionMode } from '../../../ground/policy/index.ts';
import { sayAside } from '../../run/index.ts';
import { transcript } from '../../transcript/index.ts';
import { onBoxEdited } from '../box.ts';
import { addToSend } from '../send-text.ts';

type WorkingMode = PermissionMode | 'plan';

/** In the order of the menu and of Shift+Tab. "read_only" is shown when it is in force, but never offered. */
export const MODES = ['ask', 'accept_edits', 'bypass', 'plan'] as const;

const bypassHours = 8;
const walkRestsAfter = 600;

const changed = listeners();
/** Where Shift+Tab stands. It is only shown until the walk rests. */
let step: { mode: WorkingMode; rest: ReturnType<typeof setTimeout> } | undefined;
/** The permission mode before the walk. A slow walk rests on its way, so this lasts until the owner does something else. */
let walkedFrom: PermissionMode | undefined;
/** The change that is under way, and the mode it leads to. `done` answers whether it came about. */
let applying: { mode: WorkingMode; done: Promise<boolean> } | undefined;

export const onModeChanged = changed.add;

export function startWorkingMode() {
  onPolicyChanged(() => {
    if (!applying) walkedFrom = undefined;
    changed.tell();
  });
  onPlace('entered', () => changed.tell());
  onPlace('left', endWalk);
  onBoxEdited(() => {
    if (!step) walkedFrom = undefined;
  });
  addToSend(async ({ answering }) => {
    const { agentId } = place;
    endWalk();
    // the mode that is still in force may be freer than the one the owner saw
    if ((await applying?.done) === false) throw new Error(t('composer_mode_failed'));
    return !answering && planOn(agentId) ? { interaction_mode: 'plan' } : {};
  });
}

const planKey = (agentId: string) => `qv.composer.plan.${agentId}`;

export const planOn = (agentId = place.agentId) => storedChoice(planKey(agentId)) === '1';

export const shownMode = (): WorkingMode =>
  step?.mode ?? applying?.mode ?? (planOn() ? 'plan' : permissionMode());

export const isWalking = () => step !== undefined;

export const modeName = (mode: WorkingMode) =>
  t(mode === 'plan' ? 'composer_mode_plan' : `perm_mode_${mode}`);

export function chooseMode(mode: WorkingMode) {
  clearTimeout(step?.rest);
  step = walkedFrom = undefined;
  apply(mode, mode === 'plan' ? undefined : mode);
}

/** True when it took the key. */
export function handleModeKey({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if (key !== 'Tab' || !shiftKey || ctrlKey || altKey || metaKey) return false;
  // The owner is on the way to the card above the box, and must not switch asking off by that.
  if (transcript().hasWaitingCard()) return false;
  const shown = shownMode();
  const mode = MODES[MODES.findIndex((one) => one === shown) + 1] ?? MODES[0];
  walkedFrom ??= permissionMode();
  clearTimeout(step?.rest);
  step = { mode, rest: setTimeout(restWalk, walkRestsAfter) };
  changed.tell();
  return true;
}

function restWalk() {
  if (!step) return;
  const { mode, rest } = step;
  clearTimeout(rest);
  step = undefined;
  // plan mode takes back what was granted on the way to it; a bypass that was left stays ended
  const permission = mode !== 'plan' ? mode : walkedFrom !== 'bypass' ? walkedFrom : undefined;
  apply(mode, permission === permissionMode() && !applying ? undefined : permission);
}

function endWalk() {
  restWalk();
  walkedFrom = undefined;
}

/** Plan mode begins at once, and ends only when the mode that takes its place is in force. */
function apply(mode: WorkingMode, permission: PermissionMode | undefined) {
  const key = planKey(place.agentId);
  if (mode === 'plan') {
    storeChoice(key, '1');
    if (planOn()) sayAside(() => t('composer_plan_on'));
  }
  const setting = permission && setPermissionMode(permission, permission === 'bypass' ? bypassHours : 0);
  const done = Promise.resolve(setting)
    .then(() => {
      if (mode !== 'plan' && applying?.mode !== 'plan') storeChoice(key, null);
      return true;
    })
    .catch(() => {
      sayAside(() => t('composer_mode_failed'));
      return false;
    })
    .finally(() => {
      if (applying?.done === done) applying = undefined;
      changed.tell();
    });
  applying = { mode, done };
  changed.tell();
}
