// Stores the running build of a business, so that the next opening of the screen can follow it.
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { asNumber, asRecord, asText } from '../../host/index.ts';

export interface VoiceBuildRecord {
  jobId: string;
  appId: string;
  instruction: string;
  startedAt: number;
}

export function keptBuild(business: string) {
  const key = `qv_voice_build:${business}`;
  return {
    keep: (build: VoiceBuildRecord) => storeChoice(key, JSON.stringify(build)),
    forget: () => storeChoice(key, null),
    read(): VoiceBuildRecord | undefined {
      try {
        const { jobId, appId, instruction, startedAt } = asRecord(JSON.parse(storedChoice(key) ?? ''));
        const build = { jobId: asText(jobId), appId: asText(appId), instruction: asText(instruction) };
        return build.jobId ? { ...build, startedAt: asNumber(startedAt) } : undefined;
      } catch {
        return undefined;
      }
    },
  };
}
