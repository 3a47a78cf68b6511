import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { addFolder } from '../../app/src/permissions/policy-changes.ts';
import { openPolicy } from '../../app/src/permissions/policy-file.ts';
import type { PracticeApp } from './practice-app.ts';

/** An empty folder in which the agent Maya may work without asking. */
export async function openWorkFolder({ computer, platform, qv2 }: PracticeApp) {
  const folder = join(computer.home, 'work');
  mkdirSync(folder);
  // lets this function change the permissions file, which the app reads anew for every decision
  openPolicy(computer.profile);
  addFolder(folder, { access: 'write' });
  await qv2.permissionsSetMode('bypass');
  // a run of its own, since an agent may not write over a file that has changed since its run wrote it
  const origin = { agent_id: 'agent-maya', agent_name: 'Maya', run_id: `run-${randomUUID()}` };
  const ask = (kind: string, payload: Record<string, unknown>) =>
    platform.queueAction({ kind, payload, ...origin }).outcome;
  return { folder, ask };
}
