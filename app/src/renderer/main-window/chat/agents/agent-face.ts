import type { Agent } from '../../../../shared/records/basics.ts';
import { makeAvatar } from '../../../controls/avatar.ts';
import { isManagerRecord } from './agent-names.ts';

/** The agent's avatar. A manager's gets the manager colour everywhere. */
export const agentFace = (agent: Agent | null) =>
  makeAvatar(agent, agent && isManagerRecord(agent) ? 'manager' : '');
