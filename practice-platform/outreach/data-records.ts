// The merge fields, which messages fill with values, and their earlier revisions.
import { timeNow } from '../server/routes.ts';

export interface Definition {
  key: string;
  label: string;
  scope: 'global' | 'contact';
  type: string;
  default?: unknown;
}

export interface State {
  definitions: Definition[];
  values: Record<string, unknown>;
}

export interface MarketingData extends State {
  revision: number;
  history: { revision: number; created_at: string; state: State }[];
  /** Messages to the owner's team, by the id of the request that sent them. */
  notices: Map<string, { id: string; at: number }>;
}

export const emptyMarketingData = (): MarketingData => ({
  ...{ definitions: [], values: {}, revision: 1, notices: new Map() },
  history: [{ revision: 1, created_at: timeNow(), state: { definitions: [], values: {} } }],
});
