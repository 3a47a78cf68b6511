// The open agent: as the platform last returned it, and with the owner's changes. Each function returns a new record.
import { addEdit, redoEdit, startHistory, undoEdit, type EditHistory } from '../../kit/edit-history.ts';
import type { SetFlow } from '../panel-props.ts';
import { isSameFlow, type VoiceAgentProfile, type VoiceFlowDocument } from '../records.ts';

export interface AgentDraft {
  profile: VoiceAgentProfile;
  flow: EditHistory<VoiceFlowDocument>;
  /** The switch "Agent enabled" as it is set, saved or not. */
  enabled: boolean;
}

export const openAgent = (profile: VoiceAgentProfile): AgentDraft => ({
  ...{ profile, flow: startHistory(profile.draft), enabled: profile.enabled },
});

const isAsIn = ({ flow, enabled }: AgentDraft, profile: VoiceAgentProfile) =>
  enabled === profile.enabled && isSameFlow(flow.present, profile.draft);

export const isEdited = (now: AgentDraft) => !isAsIn(now, now.profile);

/** Changes the flow. An edit that changes nothing is ignored, so that "Redo" still works. */
export function editFlow(now: AgentDraft, change: Parameters<SetFlow>[0], continues = false): AgentDraft {
  const { flow } = now;
  const next = typeof change === 'function' ? change(flow.present) : change;
  return isSameFlow(next, flow.present) ? now : { ...now, flow: addEdit(flow, next, continues) };
}

export const undo = (now: AgentDraft): AgentDraft => ({ ...now, flow: undoEdit(now.flow) });
export const redo = (now: AgentDraft): AgentDraft => ({ ...now, flow: redoEdit(now.flow) });

/** Replaces the owner's edits with the agent as the platform returned it. "Undo" brings the edits back. */
export const takeAnswer = (now: AgentDraft, profile: VoiceAgentProfile): AgentDraft => ({
  ...editFlow(now, profile.draft),
  ...{ profile, enabled: profile.enabled },
});

/**
 * Takes the agent from the list if its version there is newer: somebody else has saved it, or our own save got no
 * answer. Does nothing if the owner has unsaved edits that this version lacks.
 */
export const followList = (now: AgentDraft, listed: VoiceAgentProfile): AgentDraft =>
  listed.version > now.profile.version && (!isEdited(now) || isAsIn(now, listed))
    ? takeAnswer(now, listed)
    : now;

/** Whether to check the flow before a save. Not if the save only pauses the agent: faults must not prevent that. */
export const needsCheck = ({ flow, enabled, profile }: AgentDraft) =>
  enabled || !isSameFlow(flow.present, profile.draft);
