// Lists the attempts to change an owner's audience (contacts, lists of contacts and their settings), newest first, and
// those that failed within the last day.
import { timeAt, type Call } from '../server/routes.ts';
import type { Audience } from './records.ts';

export function listAttempts({ attempts }: Audience, { query }: Call) {
  const [status, source, before] = ['status', 'source', 'before'].map((name) => query.get(name) ?? '');
  const fitting = attempts.filter(
    (one) => (!status || one.status === status) && (!source || one.source === source),
  );
  const start = before ? fitting.findIndex(({ id }) => id === before) + 1 : 0;
  const limit = Number(query.get('limit')) || 100;
  const shown = fitting.slice(start, start + limit);
  const failed = attempts
    .filter((one) => one.status === 'failed' && one.started_at > Date.now() / 1000 - 86_400)
    .map(({ id, status: state, started_at }) => ({
      id,
      status: state,
      updated_at: timeAt(started_at * 1000),
    }));
  const none = { available: true, count: 0, items: [] };
  return {
    attempts: shown,
    next_before: fitting.length > start + limit ? shown.at(-1)!.id : '',
    diagnostics: {
      email_queue: none,
      campaigns: none,
      deliveries: { available: true, count: failed.length, items: failed },
      flows: none,
      external_events: { available: false, count: 0, items: [] },
      mcp_failures: { count: 0, items: [] },
    },
  };
}
