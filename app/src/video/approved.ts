import type { PolicyVerdict } from '../shared/records/permission.ts';

/** What the owner, or the policy with their rules for agents, allowed for a video action. */
export interface Approved {
  /** The real path that a file of the agent's request had when the request was judged. Undefined for other files. */
  placeOf(path: string): string | undefined;
  /** Whether the agent may read this file, or save a video there, by the policy as it is now. */
  decide(kind: 'read_file' | 'video_render', path: string): PolicyVerdict;
}

/** An agent's video action. */
export interface VideoWork {
  id: string;
  agent_id: string;
  payload: Record<string, unknown>;
}
