// How the agent works: in a permission mode, which applies to all agents, or in plan mode, for one conversation.
import { BYPASS_HOURS, type PermissionMode } from '../../../../../shared/records/permission.ts';
import { listeners } from '../../../../shared/listeners.ts';
import { t } from '../../../../words/lookup.ts';
import { onPlace, onRenamed, openPlaceKeys } from '../../../ground/place/index.ts';
import { onPolicyChanged, permissionMode, setPermissionMode } from '../../../ground/policy/index.ts';
import { sayAside } from '../../run/index.ts';
import { addToSend } from '../send-text.ts';
import { choosePlan, isPlanned, keepPlan, startPlanMode } from './plan-mode.ts';

type WorkingMode = PermissionMode | 'plan';

/** The modes in menu order. "read_only" is shown if it is active, but can't be chosen in this menu. */
export const WORKING_MODES = ['ask', 'accept_edits', 'bypass', 'plan'] as const;

const changed = listeners();
/** The mode change in progress. `done` resolves to whether it succeeded. */
let applying:
  { mode: WorkingMode; where: ReturnType<typeof openPlaceKeys>; done: Promise<boolean> } | undefined;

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
    // doesn't send the message if the mode couldn't be changed: the old mode may allow more than the owner has chosen
    if ((await applying?.done) === false) throw new Error(t('composer_mode_failed'));
    keepPlan(agentId, conversation);
    return !answering && isPlanned(agentId, conversation) ? { interaction_mode: 'plan' } : {};
  });
}

export function planOn(): boolean {
  const { agentId, conversationId } = openPlaceKeys();
  return isPlanned(agentId, conversationId);
}

export const shownMode = (): WorkingMode => applying?.mode ?? (planOn() ? 'plan' : permissionMode());

export const workingModeName = (mode: WorkingMode) =>
  t(mode === 'plan' ? 'composer_mode_plan' : `perm_mode_${mode}`);

/** Changes the working mode. Plan mode starts at once, but ends only when the mode that replaces it has been set. */
export function chooseMode(mode: WorkingMode) {
  const where = openPlaceKeys();
  if (mode === 'plan') {
    choosePlan(where.agentId, where.conversationId, true);
    if (planOn()) sayAside(() => t('composer_plan_on'));
  }
  const setting = mode !== 'plan' && setPermissionMode(mode, mode === 'bypass' ? BYPASS_HOURS.long : 0);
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
