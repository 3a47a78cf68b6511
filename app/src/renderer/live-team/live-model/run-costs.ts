// What an agent's runs have cost. The cost of a run is known only after the run has ended.
import { convLocal } from '../page/environment.ts';
import { api } from '../page/platform-access.ts';
import { enc, str } from '../page/text.ts';
import { listIn } from './records.ts';

const SHARED_FOR = 8000;
const ENDED = ['completed', 'failed', 'blocked', 'cancelled', 'error'];

const known = new Map<string, number>();
/** Maps each agent's id to the last request for the costs of its runs. Calls within a few seconds share one request. */
const reads = new Map<string, { at: number; done: Promise<void> }>();

/** The credits that a run has cost; undefined until the platform has counted them, and always in the demo. */
export async function costOf(agentId: string, runId: string): Promise<number | undefined> {
  if (!runId || convLocal()) return undefined;
  if (known.has(runId)) return known.get(runId);
  let read = reads.get(agentId);
  if (!read || Date.now() - read.at >= SHARED_FOR) {
    read = { at: Date.now(), done: readCosts(agentId) };
    reads.set(agentId, read);
  }
  await read.done;
  return known.get(runId);
}

async function readCosts(agentId: string) {
  const path = `/api/agents/${enc(agentId)}/runs?limit=40&light=1`;
  const answer = await api(path, { timeout: 20_000 }).catch(() => undefined);
  for (const { id, credits_burned, status } of listIn(answer, 'runs')) {
    const isCounted = credits_burned !== undefined && credits_burned !== null;
    if (str(id) && isCounted && ENDED.includes(str(status))) known.set(str(id), Number(credits_burned) || 0);
  }
}
