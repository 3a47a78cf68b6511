// The defaults for groups of settings, such as `voice`, that a flow lacks. The platform uses the same defaults.
import type { VoiceFlowDocument } from '../records.ts';

export const defaultVoice = {
  provider: 'default',
  voice_id: '',
  speed: 1,
  style: 'natural',
  pronunciation: '',
};

export const defaultRules = {
  allowed: '',
  forbidden: '',
  escalation: '',
  actions: ['save_lead', 'request_callback'],
  max_call_seconds: 0,
};

export const defaultQualification = { guidance: '', criteria: [] };

export const MOST_CRITERIA = 12;

/** Removes a field, also from the steps that require it, so that one undo brings everything back. */
export const withoutField = (doc: VoiceFlowDocument, key: string): VoiceFlowDocument => ({
  ...doc,
  fields: doc.fields.filter((field) => field.key !== key),
  nodes: doc.nodes.map((step) =>
    step.required.includes(key)
      ? { ...step, required: step.required.filter((required) => required !== key) }
      : step,
  ),
});

/** A voice as the value of an option: its provider, and its id, which may contain colons. */
export const voiceValue = ({ provider, voice_id }: { provider: string; voice_id: string }) =>
  `${provider}:${voice_id}`;

export function voiceOfValue(value: string) {
  const at = value.indexOf(':');
  return { provider: value.slice(0, at), voice_id: value.slice(at + 1) };
}
