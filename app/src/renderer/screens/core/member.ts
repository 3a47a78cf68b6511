// An agent of the business, as the Core shows it.
import { roleLabel } from '../../words/role-label.ts';
import type { AgentAtWork } from './routes.ts';

export interface Member {
  id: string;
  name: string;
  /** The job from a name such as "Omar - Marketing"; empty if the name has no such part. */
  part: string;
  role: string;
  avatar: string;
  isWorking: boolean;
  /** When the agent last began or joined work; 0 if never. */
  flash: number;
}

/** Splits a name such as "Omar - Marketing" into the name and the job. */
export function readMember({ id, fullName, role, avatar, isWorking }: AgentAtWork): Omit<Member, 'flash'> {
  const [, name = fullName, part = ''] = /^(\S.*?)\s+[-–—]\s+(\S.*)$/.exec(fullName) ?? [];
  return { id, name, part, role: roleLabel(role), avatar, isWorking };
}
