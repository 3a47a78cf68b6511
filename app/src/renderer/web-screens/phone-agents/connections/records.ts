// Reads what the platform answers about an agent's connections.
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../../screens/host/index.ts';

export interface Named {
  id: string;
  name: string;
}

export interface ConnectionsCatalog {
  agents: Named[];
  workflows: Named[];
  lists: Named[];
  /** The fields of this business's contacts, by key. */
  contact_fields: Named[];
  notebooks: Named[];
}

const readNamed = (value: unknown): Named => {
  const { id, name, title } = asRecord(value);
  return { id: asText(id), name: asText(name) || asText(title) || asText(id) };
};

export const readNamedList = (answer: unknown, key: string) => listIn(answer, key).map(readNamed);

export function readCatalog(answer: unknown): ConnectionsCatalog {
  return {
    agents: readNamedList(answer, 'agents'),
    workflows: readNamedList(answer, 'workflows'),
    lists: readNamedList(answer, 'lists'),
    contact_fields: listIn(answer, 'contact_fields').map((value) => {
      const { key, label } = asRecord(value);
      return { id: asText(key), name: asText(label) || asText(key) };
    }),
    notebooks: readNamedList(answer, 'notebooks'),
  };
}

/** The name of an agent, a journey (`workflows`) or a list. If it no longer exists, its id is shown. */
export const nameOf = ({ agents, workflows, lists }: ConnectionsCatalog, id: string) =>
  [...agents, ...workflows, ...lists].find((one) => one.id === id)?.name ?? id;

export interface PreviewStep {
  id: string;
  action: string;
  matches: boolean;
  target: string;
  /** True if a contact would be updated, false if created; undefined for steps without a contact. */
  updates: boolean | undefined;
  list_ids: string[];
  /** The fields that the step would fill. Fields of a nested record are listed without that record's name. */
  mapped: [key: string, value: string | number][];
}

export const readPreview = (answer: unknown): PreviewStep[] =>
  listIn(answer, 'steps').map((value) => {
    const step = asRecord(value);
    return {
      ...texts(step, 'id', 'action', 'target'),
      matches: step.matches === true,
      updates: step.identity ? asRecord(step.identity).operation === 'update' : undefined,
      list_ids: asList(step.list_ids).map(asText),
      mapped: readMapped(step.mapped_fields),
    };
  });

const readMapped = (fields: unknown): PreviewStep['mapped'] =>
  Object.entries(asRecord(fields))
    .flatMap(([key, value]) =>
      typeof value === 'object' && value !== null ? Object.entries(value) : [[key, value] as const],
    )
    .map(([key, value]) => [key, typeof value === 'number' ? value : asShown(value)]);

const asShown = (value: unknown) =>
  typeof value === 'string' ? value : value === null || value === undefined ? '' : JSON.stringify(value);

export interface HandoffOutcome {
  available: boolean;
  isTask: boolean;
  name: string;
  agent_id: string;
  state: string;
  run_state: string;
  last_status: string;
  states: [state: string, count: number][];
  entry_delivery: [status: string, count: number][];
}

export interface HandoffResult {
  key: string;
  skipped: boolean;
  reason: string;
  isQueued: boolean;
  receipts: [kind: Receipt, id: string][];
  outcome: HandoffOutcome | undefined;
}

const RECEIPTS = ['contact_id', 'task_id', 'campaign_id', 'conversion_id'] as const;
export type Receipt = (typeof RECEIPTS)[number];

export interface HandoffEvent {
  id: string;
  status: string;
  created_at: string;
  error: string;
  results: HandoffResult[];
}

export interface FollowThroughActivity {
  checked_at: string;
  /** Undefined until the connections were published. */
  source: { status: string; revision: unknown } | undefined;
  events: HandoffEvent[];
}

export function readActivity(answer: unknown): FollowThroughActivity {
  const { checked_at, source, events } = asRecord(answer);
  const { status, revision } = asRecord(source);
  return {
    checked_at: asText(checked_at),
    source: source ? { status: asText(status), revision } : undefined,
    events: asList(events).map(readEvent),
  };
}

function readEvent(value: unknown): HandoffEvent {
  const event = asRecord(value);
  const outcomes = asRecord(event.outcomes);
  return {
    ...texts(event, 'id', 'status', 'created_at', 'error'),
    results: Object.entries(asRecord(event.results)).map(([key, one]) => {
      const result = asRecord(one);
      return {
        key,
        skipped: result.skipped === true,
        reason: asText(result.reason),
        isQueued: result.execution_status === 'queued',
        receipts: RECEIPTS.flatMap((kind): [Receipt, string][] =>
          asText(result[kind]) ? [[kind, asText(result[kind])]] : [],
        ),
        outcome: outcomes[key] ? readOutcome(outcomes[key]) : undefined,
      };
    }),
  };
}

const readCounts = (counts: unknown) =>
  Object.entries(asRecord(counts)).map(([state, count]): [string, number] => [state, asNumber(count)]);

function readOutcome(value: unknown): HandoffOutcome {
  const outcome = asRecord(value);
  return {
    available: outcome.available !== false,
    isTask: outcome.kind === 'agent_task',
    ...texts(outcome, 'name', 'agent_id', 'state', 'run_state', 'last_status'),
    states: readCounts(outcome.states),
    entry_delivery: readCounts(outcome.entry_delivery),
  };
}

export interface LeadWebhookConfiguration {
  version: unknown;
  url: string;
  enabled: boolean;
  /** The only details that are sent, in the order in which they were ticked. */
  fields: string[];
}

export interface LeadWebhookState {
  configuration: LeadWebhookConfiguration;
  /** Whether the platform has switched webhooks off for everybody. */
  disabled: boolean;
  deliveries: { id: string; status: string; attempts: number }[];
}

export function readWebhook(answer: unknown): LeadWebhookState {
  const { configuration, disabled, deliveries } = asRecord(answer);
  const { version, url, enabled, fields } = asRecord(configuration);
  return {
    configuration: {
      version,
      url: asText(url),
      enabled: enabled === true,
      fields: asList(fields).map(asText),
    },
    disabled: disabled === true,
    deliveries: asList(deliveries).map((value) => {
      const { id, status, attempts } = asRecord(value);
      return { id: asText(id), status: asText(status), attempts: asNumber(attempts) };
    }),
  };
}
