// What an agent may read and do for the business during a call. Stored apart from the flow: changes apply as soon as
// they are saved, without publishing.
import { asList, asNumber, asRecord, asText, listIn, texts } from '../../../screens/host/index.ts';

export interface ServiceBinding {
  app_id: string;
  entity: string;
  /** The field that identifies the customer. Empty for information that every caller may hear. */
  subject_field: string;
  /** The agent may read only records with these values, by field: for example those of one branch. */
  filters: Record<string, string>;
}

export interface CapabilityVerifier {
  kind: 'app_email' | 'endpoint';
  endpoint: string;
  binding: ServiceBinding | null;
  lookup_field: string;
  email_field: string;
  session_minutes: number;
}

/** An API of the business. The platform stores its access token apart, and never sends it back. */
export interface ServiceEndpoint {
  id: string;
  name: string;
  url: string;
}

export interface CapabilitySource {
  id: string;
  name: string;
  description: string;
  kind: 'app_entity' | 'endpoint';
  binding: ServiceBinding | null;
  endpoint: string;
  fields: string[];
  visibility?: 'customer' | 'public';
}

export interface OperationParameter {
  key: string;
  label: string;
  description: string;
  required?: boolean;
  choices: string[];
}

/** Amounts are hundredths of the currency's unit. */
export interface CapabilityAction {
  id: string;
  name: string;
  description: string;
  kind: 'credit' | 'refund' | 'operation';
  endpoint: string;
  requires_verification?: boolean;
  parameters: OperationParameter[];
  max_daily_runs?: number;
  max_caller_daily_runs?: number;
  currency: string;
  max_amount_minor: number;
  customer_daily_minor: number;
  daily_minor: number;
}

export interface VoiceCapabilityConfiguration {
  enabled: boolean;
  verifier: CapabilityVerifier | null;
  endpoints: ServiceEndpoint[];
  sources: CapabilitySource[];
  actions: CapabilityAction[];
}

const defaultCapabilityConfiguration: VoiceCapabilityConfiguration = {
  enabled: false,
  verifier: null,
  endpoints: [],
  sources: [],
  actions: [],
};

export const emptyServiceBinding: ServiceBinding = {
  app_id: '',
  entity: '',
  subject_field: 'customer_id',
  filters: {},
};

/** Makes an id: a prefix such as "api_", and ten random characters. */
export const newCapabilityId = (prefix: string) =>
  prefix + crypto.randomUUID().replaceAll('-', '').slice(0, 10);

export const newVerifier = (kind: CapabilityVerifier['kind']): CapabilityVerifier => ({
  kind,
  endpoint: '',
  binding: kind === 'app_email' ? emptyServiceBinding : null,
  lookup_field: 'email',
  email_field: 'email',
  session_minutes: 15,
});

export const newSource = (): CapabilitySource => ({
  id: newCapabilityId('source_'),
  name: '',
  description: '',
  kind: 'app_entity',
  binding: emptyServiceBinding,
  endpoint: '',
  fields: [],
  visibility: 'customer',
});

export const newAction = (): CapabilityAction => ({
  id: newCapabilityId('action_'),
  name: '',
  description: '',
  kind: 'operation',
  endpoint: '',
  requires_verification: true,
  parameters: [],
  max_daily_runs: 100,
  max_caller_daily_runs: 5,
  currency: 'ILS',
  max_amount_minor: 1000,
  customer_daily_minor: 1000,
  daily_minor: 10_000,
});

export const newParameter = (): OperationParameter => ({
  key: newCapabilityId('field_'),
  label: '',
  description: '',
  required: true,
  choices: [],
});

export const isPublic = ({ visibility }: CapabilitySource) => visibility === 'public';

/**
 * The settings for reading the records of another app. None of the old settings stay, since each app has its own
 * tables.
 */
export const bindingOf = (app_id: string, forEveryone: boolean): ServiceBinding => ({
  ...emptyServiceBinding,
  app_id,
  subject_field: forEveryone ? '' : emptyServiceBinding.subject_field,
});

export function withSourceKind(source: CapabilitySource, kind: CapabilitySource['kind']): CapabilitySource {
  const binding = kind === 'app_entity' ? bindingOf('', isPublic(source)) : null;
  return { ...source, kind, binding, fields: [] };
}

export function withVisibility(
  source: CapabilitySource,
  visibility: 'customer' | 'public',
): CapabilitySource {
  const { binding } = source;
  const { subject_field } = bindingOf('', visibility === 'public');
  return { ...source, visibility, binding: binding && { ...binding, subject_field } };
}

export interface ActionReceipt {
  id: string;
  resource: string;
  status: string;
  simulated: boolean;
  currency: string;
  amount_minor: number;
  receipt: { receipt_id: string };
}

export interface CapabilityServiceState {
  version: unknown;
  configuration: VoiceCapabilityConfiguration;
  /** Ids of the endpoints whose access token is stored. */
  configured_tokens: string[];
  /** Whether the platform has switched capabilities off for everybody. */
  disabled: boolean;
  actions: ActionReceipt[];
}

/** Leaves the configuration as it came, since configurations are compared as text. Only missing parts are filled in. */
const readConfiguration = (value: unknown) =>
  ({ ...asRecord(value), ...missingIn(asRecord(value)) }) as unknown as VoiceCapabilityConfiguration;

const missingIn = (found: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(defaultCapabilityConfiguration).filter(
      ([key, usual]) => found[key] === undefined || (Array.isArray(usual) && !Array.isArray(found[key])),
    ),
  );

/** Reads the settings from an answer, or from an earlier result into which a partial answer was merged. */
export function readServiceState(answer: unknown): CapabilityServiceState {
  const { version, configuration, configured_tokens, disabled, actions } = asRecord(answer);
  return {
    version,
    configuration: readConfiguration(configuration),
    configured_tokens: asList(configured_tokens).map(asText),
    disabled: disabled === true,
    actions: asList(actions).map(readReceipt),
  };
}

function readReceipt(value: unknown): ActionReceipt {
  const { simulated, amount_minor, receipt } = asRecord(value);
  return {
    ...texts(value, 'id', 'resource', 'status', 'currency'),
    simulated: simulated === true,
    amount_minor: asNumber(amount_minor),
    receipt: { receipt_id: asText(asRecord(receipt).receipt_id) },
  };
}

export interface Named {
  id: string;
  name: string;
}

export interface ServiceCatalog {
  apps: Named[];
  currencies: string[];
}

const readNamed = (value: unknown): Named => {
  const { id, name } = asRecord(value);
  const bare = asText(value) || asText(id);
  return { id: bare, name: asText(name) || bare };
};

export const readServiceCatalog = (answer: unknown): ServiceCatalog => ({
  apps: listIn(answer, 'apps').map(readNamed),
  currencies: listIn(answer, 'currencies').map(asText),
});

/** The tables of an app, and the fields of one of them. */
interface ServiceSchema {
  entities: Named[];
  fields: string[];
}

export const noSchema: ServiceSchema = { entities: [], fields: [] };

export const readSchema = (answer: unknown): ServiceSchema => ({
  entities: listIn(answer, 'entities').map(readNamed),
  fields: listIn(answer, 'fields').map((field) => readNamed(field).id),
});

export interface CapabilityProposal {
  reply: string;
  configuration: VoiceCapabilityConfiguration;
  /** What the owner must still provide. */
  missing: string[];
  base_version: unknown;
}

export function readProposal(answer: unknown): CapabilityProposal {
  const { reply, configuration, missing, base_version } = asRecord(answer);
  return {
    reply: asText(reply),
    configuration: readConfiguration(configuration),
    missing: asList(missing).map(asText),
    base_version,
  };
}

export interface CapabilityCheck {
  ready: boolean;
  issues: { code: string; resource: string }[];
}

export const readCheck = (answer: unknown): CapabilityCheck => ({
  ready: asRecord(answer).ready === true,
  issues: listIn(answer, 'issues').map((value) => {
    const { code, resource } = asRecord(value);
    return { code: asText(code), resource: asText(resource) };
  }),
});
