// Loads the team for the first time, with a button to retry. Only the list of agents is required; what the agents do is
// read again every few seconds anyway.
import { $ } from '../shared/element.ts';
import { fill, h } from '../shared/h.ts';
import { replayed } from './live-model/clock.ts';
import { ingest, netOk, playFrom, source } from './live-model/polling.ts';
import { fieldsOf } from './live-model/records.ts';
import { S } from './live-model/store.ts';
import { computePassive } from './missions/passive.ts';
import { FIXTURE } from './page/environment.ts';
import { HttpError } from './page/platform-access.ts';
import type { DataSource } from './page/routes.ts';
import { t } from './words/words.ts';

/**
 * Lets the page read from a data file in place of the platform. Every read returns a copy, so that the page can't
 * change the file's own records.
 */
function fixtureSource(file: Record<string, unknown>): DataSource {
  const copyOf = (member: string) => async () => structuredClone(file[member] ?? {});
  return { agents: copyOf('agents'), ops: copyOf('operations'), dels: copyOf('delegations') };
}

async function readFixture() {
  const answer = await fetch(`/agents-live/${FIXTURE}`, { credentials: 'same-origin', cache: 'no-store' });
  if (!answer.ok) throw new HttpError(answer.status, 'fixture');
  S.fixture = fieldsOf(await answer.json());
  playFrom(fixtureSource(S.fixture));
}

export async function loadTeam(loaded: () => void) {
  const [loading, empty] = [$('loading'), $('empty')];
  loading.hidden = false;
  empty.hidden = true;
  try {
    if (FIXTURE) await readFixture();
    const read = source();
    const [agents, ops, dels] = await Promise.allSettled([read.agents(), read.ops(), read.dels()]);
    if (agents.status === 'rejected') throw agents.reason;
    ingest.agents(agents.value);
    if (ops.status === 'fulfilled') ingest.ops(ops.value);
    if (dels.status === 'fulfilled') ingest.dels(dels.value);
  } catch (failure) {
    if (failure instanceof HttpError && failure.status === 401) return; // the sign-in page is about to open
    loading.hidden = true;
    const retry = h('button.primary', { type: 'button', onclick: () => loadTeam(loaded) }, t('retry'));
    delete empty.dataset.state;
    fill(empty, h('p', t('loadFailed')), retry);
    empty.hidden = false;
    return;
  }
  if (FIXTURE) replayed.loadedAt = Date.now();
  computePassive();
  S.ready = true;
  netOk();
  loading.hidden = true;
  $('toolbar').hidden = $('zoom').hidden = false;
  loaded();
}
