// The agent that is open: as the platform last answered it, and what the owner has changed since. Each function answers a
// new record.
import { addEdit, redoEdit, startHistory, undoEdit, type EditHistory } from '../../kit/edit-history.ts';
import type { SetFlow } from '../panel-props.ts';
import { isSameFlow, type VoiceAgentProfile, type VoiceFlowDocument } from '../records.ts';

export interface AgentDraft {
  profile: VoiceAgentProfile;
  flow: EditHistory<VoiceFlowDocument>;
  /** The switch as it is set, saved or not. */
  enabled: boolean;
}

export const openAgent = (profile: VoiceAgentProfile): AgentDraft => ({
  ...{ profile, flow: startHistory(profile.draft), enabled: profile.enabled },
});

const isAsIn = ({ flow, enabled }: AgentDraft, profile: VoiceAgentProfile) =>
  enabled === profile.enabled && isSameFlow(flow.present, profile.draft);

export const isEdited = (now: AgentDraft) => !isAsIn(now, now.profile);

/** An edit that changes nothing is none, and keeps what can be redone. */
export function editFlow(now: AgentDraft, change: Parameters<SetFlow>[0], continues = false): AgentDraft {
  const { flow } = now;
  const next = typeof change === 'function' ? change(flow.present) : change;
  return isSameFlow(next, flow.present) ? now : { ...now, flow: addEdit(flow, next, continues) };
}

export const undo = (now: AgentDraft): AgentDraft => ({ ...now, flow: undoEdit(now.flow) });
export const redo = (now: AgentDraft): AgentDraft => ({ ...now, flow: redoEdit(now.flow) });

/** The platform's answer takes the place of the edits, which undo brings back. */
export const takeAnswer = (now: AgentDraft, profile: VoiceAgentProfile): AgentDraft => ({
  ...editFlow(now, profile.draft),
  ...{ profile, enabled: profile.enabled },
});

/** The list has it as somebody changed it elsewhere, or as a save left it whose answer was lost. No edit is lost for it. */
export const followList = (now: AgentDraft, listed: VoiceAgentProfile): AgentDraft =>
  listed.version > now.profile.version && (!isEdited(now) || isAsIn(now, listed))
    ? takeAnswer(now, listed)
    : now;

/** A flow is checked before it is saved. One that hasn't changed must not keep an agent from being paused. */
export const needsCheck = ({ flow, enabled, profile }: AgentDraft) =>
  enabled || !isSameFlow(flow.present, profile.draft);
