// Merge fields of messages. Each has one shared value, or a value for each contact.
import { asList, asRecord, asText } from '../../../../screens/host/index.ts';

export const MARKETING_DATA_TYPES = ['text', 'number', 'boolean', 'datetime', 'url'] as const;
export type DataType = (typeof MARKETING_DATA_TYPES)[number];

export interface MarketingDataDefinition {
  /** An id that stays the same while the owner edits `key`: made from the stored key, or random for a new field. */
  part: string;
  key: string;
  label: string;
  scope: 'global' | 'contact';
  type: DataType;
  /** The value for contacts that have none of their own. */
  default?: unknown;
  /** The value of a shared field. It isn't looked up by key, because a half-typed key may be another field's. */
  shared?: unknown;
}

export interface MarketingData {
  definitions: MarketingDataDefinition[];
  /** The version of the data, sent back with a save. */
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

/**
 * The fields by `part`. Unsaved changes are stored in this form, so that saving them keeps what somebody else has
 * changed in other fields.
 */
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

/** The body of the request that saves the fields. A shared value is sent only if its field is still shared. */
export const saveBody = ({ definitions, revision }: MarketingData) => ({
  definitions: definitions.map(({ shared: _, part: __, ...definition }) => definition),
  values: Object.fromEntries(
    definitions
      .filter(({ scope, shared }) => scope === 'global' && shared !== undefined)
      .map(({ key, shared }) => [key, shared]),
  ),
  expected_revision: revision,
});

/** Keeps only the values of contact fields, and only those that are set. */
export const contactValues = (definitions: MarketingDataDefinition[], values: Record<string, unknown>) =>
  Object.fromEntries(
    definitions
      .filter(({ scope, key }) => scope === 'contact' && Object.hasOwn(values, key))
      .map(({ key }) => [key, values[key]]),
  );
