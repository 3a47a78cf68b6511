// Families of keys, such as `meetings.`, come into a language's table of words one after another. A later one wins over
// an earlier one and over the base table, as its kind of merge says.
import type { Words } from '../../words/lookup.ts';

/** `keys` are all keys of the family, `texts` what the language says for them. */
type Merge = (table: Words, keys: string[], texts: Words) => void;

/** What the language doesn't say stays as it was. */
export const givenValues: Merge = (table, keys, texts) => {
  for (const key of keys) if (texts[key]) table[key] = texts[key];
};

/** What the language doesn't say is answered in English, whatever stood there. */
export const allValues: Merge = (table, keys, texts) => {
  for (const key of keys) delete table[key];
  Object.assign(table, texts);
};

/** A list that a language has as a whole or not at all. */
export const keyList: Merge = (table, keys, texts) => {
  if (Object.keys(texts).length) allValues(table, keys, texts);
};

/** Word for word what the language says, an empty text too. */
export const perLanguage: Merge = (table, _keys, texts) => void Object.assign(table, texts);

const SNAPSHOT = 'snapshot';

/**
 * How each family is merged, and how its keys begin. Those before the snapshot also teach the app how the platform's
 * English sentences read in other languages.
 */
const chain: ([merge: Merge, ...family: string[]] | typeof SNAPSHOT)[] = [
  [givenValues, 'studio.', 'creditUsage.', 'hosting.', 'share.', 'gam.', 'buildChallenge.', 'videoStudio.'],
  [givenValues, 'studioTabs.'],
  SNAPSHOT,
  [keyList, 'phone.'],
  [givenValues, 'connectionManager.'],
  [allValues, 'workspace.'],
  [allValues, 'globalSecretsPage.', 'connectionsPage.', 'secretsCard.'],
  [allValues, 'connectorsCard.'],
  [givenValues, 'mcp.'],
  [givenValues, 'claudePage.'],
  [perLanguage, 'meetings.'],
  [perLanguage, 'agentDeliveryReview.'],
  [keyList, 'bizflow.'],
];

/** A language's base table with what it says of all families, whose keys English has. */
export function withFamilies(base: Words, families: Words, english: Words) {
  const table = { ...base };
  let snapshot = table;
  for (const place of chain) {
    if (place === SNAPSHOT) {
      snapshot = { ...table };
      continue;
    }
    const [merge, ...beginnings] = place;
    const keys = Object.keys(english).filter((key) => beginnings.some((one) => key.startsWith(one)));
    const texts = keys.flatMap((key) => (families[key] === undefined ? [] : [[key, families[key]]]));
    merge(table, keys, Object.fromEntries(texts));
  }
  return { table, snapshot };
}
