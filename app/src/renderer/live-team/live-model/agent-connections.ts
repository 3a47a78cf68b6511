// Which outside services each agent may use, for every place that names them.
import { listeners } from '../../shared/listeners.ts';
import { serviceName } from '../../shared/service-names.ts';
import { convLocal } from '../page/environment.ts';
import { api } from '../page/platform-access.ts';
import { str } from '../page/text.ts';
import { listIn } from './records.ts';

export interface Connection {
  label: string;
  /** As people call it. */
  service: string;
}

const LASTS = 5 * 60_000;

export const CONN = {
  by: new Map<string, Connection[]>(),
  /** When they were last read; 0 before. */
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

/** Each once. */
export const connNames = (agentId: string) => [
  ...new Set((CONN.by.get(agentId) ?? []).map(({ label, service }) => label || service).filter(Boolean)),
];
