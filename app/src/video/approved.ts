import type { PolicyVerdict } from '../shared/records/permission.ts';

/** What was judged, and shown on the owner's card where there was one. */
export interface Approved {
  /** Where a file that was listed really led then; undefined for every other. */
  placeOf(path: string): string | undefined;
  /** The policy as it is now. */
  decide(kind: 'read_file' | 'video_render', path: string): PolicyVerdict;
}

/** The work that an agent asked for. */
export interface VideoWork {
  id: string;
  agent_id: string;
  payload: Record<string, unknown>;
}
