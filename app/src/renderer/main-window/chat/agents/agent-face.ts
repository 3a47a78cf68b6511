import type { Agent } from '../../../../shared/records/basics.ts';
import { makeAvatar } from '../../../controls/avatar.ts';
import { isManagerRecord } from './agent-names.ts';

/** The agent's avatar, in the manager colour for a manager. */
export const agentFace = (agent: Agent | null) =>
  makeAvatar(agent, agent && isManagerRecord(agent) ? 'manager' : '');
