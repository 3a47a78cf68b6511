// The variables that messages are filled with: one shared value each, or one for each contact.
import { asList, asRecord, asText } from '../../../../screens/host/index.ts';

export const MARKETING_DATA_TYPES = ['text', 'number', 'boolean', 'datetime', 'url'] as const;
export type DataType = (typeof MARKETING_DATA_TYPES)[number];

export interface MarketingDataDefinition {
  /** Its key on the platform, whatever is typed there; another name for a new one. */
  part: string;
  key: string;
  label: string;
  scope: 'global' | 'contact';
  type: DataType;
  /** For a contact without a value of its own. */
  default?: unknown;
  /** The one value of a shared field. It stays with its field while a key is typed, which may pass through another's. */
  shared?: unknown;
}

export interface MarketingData {
  definitions: MarketingDataDefinition[];
  /** As the platform gives it. */
  revision: unknown;
}

export function readMarketingData(answer: unknown): MarketingData {
  const { definitions, values, revision } = asRecord(answer);
  return {
    definitions: asList(definitions).map((one) => {
      const { key, label, scope, type, ...others } = asRecord(one);
      return {
        ...others,
        part: `field ${asText(key)}`,
        key: asText(key),
        label: asText(label),
        scope: scope === 'contact' ? 'contact' : 'global',
        type: MARKETING_DATA_TYPES.find((known) => known === type) ?? 'text',
        shared: asRecord(values)[asText(key)],
      };
    }),
    revision,
  };
}

export type DataParts = Record<string, MarketingDataDefinition>;

/** As the working copy holds them: what somebody else has changed in another field stays. */
export const partsOf = (definitions: MarketingDataDefinition[]): DataParts =>
  Object.fromEntries(definitions.map((one) => [one.part, one]));

export const newDefinition = (): MarketingDataDefinition => ({
  part: `new ${crypto.randomUUID()}`,
  key: '',
  label: '',
  scope: 'global',
  type: 'text',
});

export const tokenOf = ({ scope, key }: MarketingDataDefinition) => `{{${scope}.${key}}}`;

/** A value that is no longer shared isn't sent. */
export const saveBody = ({ definitions, revision }: MarketingData) => ({
  definitions: definitions.map(({ shared: _, part: __, ...definition }) => definition),
  values: Object.fromEntries(
    definitions
      .filter(({ scope, shared }) => scope === 'global' && shared !== undefined)
      .map(({ key, shared }) => [key, shared]),
  ),
  expected_revision: revision,
});

/** Only what belongs to a contact, and only where something stands. */
export const contactValues = (definitions: MarketingDataDefinition[], values: Record<string, unknown>) =>
  Object.fromEntries(
    definitions
      .filter(({ scope, key }) => scope === 'contact' && Object.hasOwn(values, key))
      .map(({ key }) => [key, values[key]]),
  );
