// Stores the running build of a business, so that the screen can show its progress again after it was left.
import { storeChoice, storedValue } from '../../../shared/stored-choices.ts';
import { asNumber, asRecord, texts } from '../../host/index.ts';

interface VoiceBuildRecord {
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
      const stored = asRecord(storedValue(key));
      const build = texts(stored, 'jobId', 'appId', 'instruction');
      return build.jobId ? { ...build, startedAt: asNumber(stored.startedAt) } : undefined;
    },
  };
}
