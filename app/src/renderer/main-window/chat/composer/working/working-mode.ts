// How the agent works: one of the owner's permission modes, which hold for all agents, or plan mode, which is this conversation's.
import type { PermissionMode } from '../../../../../shared/records/permission.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { t } from '../../../../words/lookup.ts';
import { onPlace, onRenamed, openKeys } from '../../../ground/place/index.ts';
import { onPolicyChanged, permissionMode, setPermissionMode } from '../../../ground/policy/index.ts';
import { sayAside } from '../../run/index.ts';
import { addToSend } from '../send-text.ts';
import { choosePlan, isPlanned, keepPlan, startPlanMode } from './plan-mode.ts';

type WorkingMode = PermissionMode | 'plan';

/** In the order of the menu. "read_only" is shown when it is in force, but never offered. */
export const WORKING_MODES = ['ask', 'accept_edits', 'bypass', 'plan'] as const;

const bypassHours = 8;

const changed = listeners();
/** The change that is under way, and the mode it leads to. `done` answers whether it came about. */
let applying: { mode: WorkingMode; where: ReturnType<typeof openKeys>; done: Promise<boolean> } | undefined;

export const onModeChanged = changed.add;

export function startWorkingMode() {
  onPolicyChanged(() => changed.tell());
  onPlace('entered', () => changed.tell());
  startPlanMode();
  onRenamed(({ agentId, from, to }) => {
    const { where } = applying ?? {};
    if (where?.agentId === agentId && where.conversationId === from) where.conversationId = to;
    changed.tell();
  });
  addToSend(async ({ answering, agentId, conversation }) => {
    // the mode that is still in force may be freer than the one the owner saw
    if ((await applying?.done) === false) throw new Error(t('composer_mode_failed'));
    keepPlan(agentId, conversation);
    return !answering && isPlanned(agentId, conversation) ? { interaction_mode: 'plan' } : {};
  });
}

export function planOn(): boolean {
  const { agentId, conversationId } = openKeys();
  return isPlanned(agentId, conversationId);
}

export const shownMode = (): WorkingMode => applying?.mode ?? (planOn() ? 'plan' : permissionMode());

export const workingModeName = (mode: WorkingMode) =>
  t(mode === 'plan' ? 'composer_mode_plan' : `perm_mode_${mode}`);

/** Plan mode begins at once, and ends only when the mode that takes its place is in force. */
export function chooseMode(mode: WorkingMode) {
  const where = openKeys();
  if (mode === 'plan') {
    choosePlan(where.agentId, where.conversationId, true);
    if (planOn()) sayAside(() => t('composer_plan_on'));
  }
  const setting = mode !== 'plan' && setPermissionMode(mode, mode === 'bypass' ? bypassHours : 0);
  const done = Promise.resolve(setting)
    .then(() => {
      if (mode !== 'plan' && applying?.mode !== 'plan')
        choosePlan(where.agentId, where.conversationId, false);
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
  applying = { mode, where, done };
  changed.tell();
}
