// The published revisions of an agent's flow, and the one with which the draft is compared.
import type { VoiceAgentProfile } from '../records.ts';
import type { RevisionRow, VoiceFlowRevision } from './routes.ts';

export interface Releases {
  /** The published revisions, newest first. */
  all: RevisionRow[];
  shown?: VoiceFlowRevision;
}

/** The revision that callers hear now, else the newest. */
export const shownFirst = (all: RevisionRow[], { published_id }: VoiceAgentProfile) =>
  all.find(({ id }) => id === published_id) ?? all[0];

export function afterPublishing({ all }: Releases, { published_id: id, draft }: VoiceAgentProfile): Releases {
  const made = { id, created_at: new Date().toISOString() };
  return { all: [made, ...all.filter((one) => one.id !== id)], shown: { ...made, document: draft } };
}
