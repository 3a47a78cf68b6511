import type { Agent } from '../../../../shared/records/basics.ts';
import { makeAvatar } from '../../../controls/avatar.ts';
import { isManagerRecord } from './agent-names.ts';

/** An agent's avatar in the window; the manager's has the same colour wherever it shows. */
export const agentFace = (agent: Agent | null) =>
  makeAvatar(agent, agent && isManagerRecord(agent) ? 'manager' : '');
