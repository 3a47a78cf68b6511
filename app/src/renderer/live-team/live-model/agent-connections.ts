// The outside services that each agent may use.
import { listeners } from '../../shared/listeners.ts';
import { serviceName } from '../../shared/service-names.ts';
import { convLocal } from '../page/environment.ts';
import { api } from '../page/platform-access.ts';
import { str } from '../page/text.ts';
import { listIn } from './records.ts';

interface Connection {
  label: string;
  /** The service's everyday name. */
  service: string;
}

const LASTS = 5 * 60_000;

/** The connections of each agent, as last read. */
export const CONN = {
  by: new Map<string, Connection[]>(),
  /** When the connections were last read; 0 before the first time. */
  at: 0,
  busy: false,
  failed: false,
};

export const connectionsRead = listeners();

export async function connLoad(fresh = false) {
  if (CONN.busy || convLocal() || (!fresh && Date.now() - CONN.at < LASTS)) return;
  CONN.busy = true;
  try {
    const rows = listIn(await api('/api/agents/connections-overview', { timeout: 30_000 }), 'agents');
    const ofAgent = (row: Record<string, unknown>) =>
      listIn(row, 'connections').map(({ label, provider }) => ({
        label: str(label),
        service: serviceName(str(provider)),
      }));
    CONN.by = new Map(rows.map((row) => [str(row.id), ofAgent(row)]));
    CONN.at = Date.now();
    CONN.failed = false;
  } catch {
    CONN.failed = true;
  }
  CONN.busy = false;
  connectionsRead.tell();
}

/** The names of an agent's connections, without duplicates. */
export const connNames = (agentId: string) => [
  ...new Set((CONN.by.get(agentId) ?? []).map(({ label, service }) => label || service).filter(Boolean)),
];
