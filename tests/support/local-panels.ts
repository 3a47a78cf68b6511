// Opens the panels for permissions and activity, and writes the activity log.
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ActivityRow } from '../../app/src/shared/records/activity.ts';
import type { PracticeApp } from './practice-app.ts';

type Panel = 'btn-permissions' | 'btn-activity';

/** Resolves once the panel has loaded its data. */
export async function goToPanel({ page }: Pick<PracticeApp, 'page'>, panel: Panel) {
  await page.evaluate(
    (id) => (window as unknown as { destinations: { go(id: Panel): unknown } }).destinations.go(id),
    panel,
  );
}

export const logFile = ({ computer }: Pick<PracticeApp, 'computer'>) =>
  join(computer.profile, 'activity-log.jsonl');

/** Adds rows to the log as if they had happened a minute apart, the last one just now. */
export function writeLog(app: Pick<PracticeApp, 'computer'>, rows: Partial<ActivityRow>[]) {
  const lines = rows.map((row, index) => ({
    id: `act_written_${index}`,
    at: new Date(Date.now() - (rows.length - 1 - index) * 60_000).toISOString(),
    type: 'action',
    agent_id: 'agent-maya',
    agent_name: 'Maya',
    status: 'completed',
    ...row,
  }));
  appendFileSync(logFile(app), lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
}
