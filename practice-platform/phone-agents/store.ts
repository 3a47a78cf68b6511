// The voice agents of every owner. Areas get them by `shared(openVoiceStore)`.
import { readyTemplates } from './ready-templates.ts';
import { addReadyAgents } from './ready-agents.ts';
import type { VoiceWork } from './records.ts';

export function openVoiceStore() {
  const works = new Map<string, VoiceWork>();
  return {
    workOf(owner: string): VoiceWork {
      const known = works.get(owner);
      if (known) return known;
      const templates = structuredClone(readyTemplates);
      const work: VoiceWork = { owner, profiles: [], runs: [], leads: [], templates, lines: new Map() };
      if (owner === 'owner-dana') addReadyAgents(work);
      works.set(owner, work);
      return work;
    },
  };
}
