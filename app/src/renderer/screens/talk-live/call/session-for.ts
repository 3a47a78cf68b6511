// The settings with which a call to the realtime model begins, made from the owner's choices.
import type { Choices } from '../choices.ts';
import type { VoiceSession } from '../routes.ts';
import { buildInstructions, personaInstructions } from './instructions.ts';

export function sessionFor(choices: Choices, language: string): VoiceSession {
  const { mode, agent, persona, voice, approvalMode: approval_mode } = choices;
  if (mode === 'agent') return { mode, agent_id: agent, voice, approval_mode };
  if (mode === 'build') return { mode, instructions: buildInstructions(language), voice, approval_mode };
  return { mode: 'chat', instructions: personaInstructions(persona, language), voice, approval_mode };
}
