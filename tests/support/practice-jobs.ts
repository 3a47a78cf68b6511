// Opens the part that carries out agents' actions, on a computer where scripts stand in for the AI programs.
import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { makeFolder } from './folders.ts';
import { openActions } from './practice-actions.ts';
import { installStandIns } from './practice-programs.ts';

export async function openLocalAi(options: Parameters<typeof openActions>[0] = {}) {
  const home = realpathSync(makeFolder());
  const programs = join(home, 'programs');
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', `${programs}:/usr/bin:/bin`);
  onTestFinished(() => void vi.unstubAllEnvs());
  return { ...(await openActions(options)), ...installStandIns(programs), home };
}
