// What the agent can reach in a conversation that has no folder or files of its own.
import { confines, EVERY_AGENT } from '../../../../shared/records/permission.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t } from '../../../words/lookup.ts';
import { place } from '../../ground/place/index.ts';
import { policy } from '../../ground/policy/index.ts';

/** The icon and words for "the whole computer", or for the work folders if the owner keeps the agent inside them. */
export function openReach() {
  const { confine, folders = [] } = policy() ?? {};
  const own = folders.filter(({ agent_id }) => [EVERY_AGENT, place.agentId].includes(agent_id));
  if (!confine || !own.some(confines)) {
    return { icon: 'display', label: () => t('work_everywhere'), detail: () => t('work_everywhere_desc') };
  }
  return {
    icon: 'lock',
    label: () => t('work_confined'),
    detail: () => own.map(({ path }) => inOwnDirection(path)).join('\n'),
  };
}
