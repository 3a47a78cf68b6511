// Reads and writes the studio's work as the one record that the platform keeps.
import { asList, asRecord, asText, texts } from '../host/index.ts';
import { clampCount, windowLanguage } from '../kits/making/index.ts';
import { creativeDirection, joined } from './prompts.ts';
import type { Brief, Direction, Reference, Result, Version, Workspace } from './records.ts';
import { DEFAULT_BATCH, DEFAULT_BLOCKS, MAX_BATCH, MAX_BLOCKS } from './tables.ts';

export const noReference = (): Reference => ({ assetId: '', url: '', name: '', dataUrl: '' });

export const newWorkspace = (): Workspace => ({
  form: {
    goal: '',
    count: DEFAULT_BLOCKS,
    language: windowLanguage(),
    target: 'facebook_ads',
    referenceType: 'character',
    vibe: 'fomo',
    customVibe: '',
    example: '',
  },
  blocks: [],
  reference: noReference(),
  batch: { brief: '', count: DEFAULT_BATCH, items: [], references: [] },
});

/** The fields of a result, in the order in which they are saved. */
const RESULT_KEYS = [
  'id',
  'angle',
  'visualPrompt',
  'imageUrl',
  'imagePrompt',
  'generatedAt',
  'favorite',
  'direction',
  'language',
  'sourceImageUrl',
  'versions',
  'activeVersion',
  'revisionNotes',
  'prompt',
  'index',
  'runLabel',
  'total',
] as const;

const savedResult = (result: Result) =>
  Object.fromEntries(RESULT_KEYS.flatMap((key) => (result[key] === undefined ? [] : [[key, result[key]]])));

const emptyDirection = {
  brand: '',
  audience: '',
  palette: '',
  exactText: '',
  avoid: '',
  style: 'auto',
  textMode: 'auto',
};

/** What the platform saves. Pictures are stored by address or id, never as data. */
export const snapshotOf = ({ form, blocks, reference, batch }: Workspace) => ({
  form: { ...form },
  direction: emptyDirection,
  blocks: blocks.map(savedResult),
  reference: { assetId: reference.assetId, url: reference.url, name: reference.name },
  batch: {
    brief: batch.brief,
    count: batch.count,
    items: batch.items.map((item) => ({ ...savedResult(item), status: item.imageUrl ? 'done' : 'stopped' })),
    references: batch.references.map(({ assetId, name, id }) => ({ assetId, name, id })),
  },
});

/** `pictures` has the data of the reference pictures by their ids. */
export function readWorkspace(state: unknown, pictures: unknown): Workspace {
  const saved = asRecord(state);
  const form = asRecord(saved.form);
  const reference = asRecord(saved.reference);
  const batch = asRecord(saved.batch);
  const fresh = newWorkspace();
  const dataOf = (assetId: unknown) => asText(asRecord(pictures)[asText(assetId)]);
  const chosen = (key: keyof Brief) => asText(form[key]) || String(fresh.form[key]);

  return {
    form: {
      goal: joined(
        asText(form.goal),
        asText(form.example),
        creativeDirection(readDirection(saved.direction)),
      ),
      count: clampCount(form.count, MAX_BLOCKS, DEFAULT_BLOCKS),
      language: chosen('language'),
      target: chosen('target'),
      referenceType: chosen('referenceType'),
      vibe: chosen('vibe'),
      customVibe: asText(form.customVibe),
      example: '',
    },
    blocks: readResults(saved.blocks),
    reference: {
      ...texts(reference, 'assetId', 'url', 'name'),
      dataUrl: dataOf(reference.assetId),
    },
    batch: {
      brief: asText(batch.brief),
      count: clampCount(batch.count, MAX_BATCH, DEFAULT_BATCH),
      items: readResults(batch.items).map((item) => ({
        ...item,
        status: item.imageUrl ? ('done' as const) : ('stopped' as const),
      })),
      references: asList(batch.references).map((entry, at) => {
        const { id, assetId, name } = asRecord(entry);
        return {
          id: asText(id) || `reference-${at}`,
          assetId: asText(assetId),
          name: asText(name),
          dataUrl: dataOf(assetId),
        };
      }),
    },
  };
}

const readDirection = (value: unknown): Direction => ({ vibe: asText(asRecord(value).vibe) });

const readVersion = (value: unknown): Version => texts(value, 'imageUrl', 'imagePrompt', 'generatedAt');

const readResults = (list: unknown) => asList(list).flatMap((entry) => readResult(entry) ?? []);

/** Reads the known fields of a result, except those of an unexpected type. Undefined if the result has no id. */
function readResult(value: unknown): Result | undefined {
  const saved = asRecord(value);
  if (!asText(saved.id)) return undefined;
  const result: Record<string, unknown> = {};
  for (const key of RESULT_KEYS) {
    const field = saved[key];
    if (key === 'versions' && Array.isArray(field)) result.versions = field.map(readVersion);
    else if (key === 'direction' && field) result.direction = readDirection(field);
    else if (['activeVersion', 'index', 'total'].includes(key) && typeof field === 'number')
      result[key] = field;
    else if (key === 'favorite' && typeof field === 'boolean') result.favorite = field;
    else if (typeof field === 'string') result[key] = field;
  }
  return { ...result, id: asText(saved.id) };
}
