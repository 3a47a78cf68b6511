// What an automation makes its slideshows from: fixed texts, and lists of values, from which each run takes one. The
// fields are named as on the platform, since the whole record is read and sent as it is.
import { asList, asNumber, asRecord, asText, textList, texts } from '../../../../host/index.ts';

type Value = string | number | boolean;

export interface PictureGroup {
  id: string;
  name: string;
  note: string;
  image_ids: string[];
}

const fixedTexts = {
  goal: '',
  narrative_topic: '',
  research_topic: '',
  featured_solution: '',
  cta_url: '',
  collection: '',
  accent_color: '#FE2C55',
  voice_spec: '',
  template: '',
  output_format: '',
};
export type FixedText = keyof typeof fixedTexts;

const choicesIn = (language: string) => ({
  narrative_device: ['auto'] as Value[],
  visual_style: ['bold_gradient'] as Value[],
  content_style: [
    'x_ways',
    'educational',
    'countdown_ranking',
    'storytelling',
    'personal_rules',
    'pov_relatable',
    'tips_with_proof',
  ] as Value[],
  x_ways_substyle: ['auto'] as Value[],
  language: [language] as Value[],
  research_kind: ['tools'] as Value[],
  promotion_mode: ['editorial'] as Value[],
  with_graphics: [true] as Value[],
  sales_bridge: [false] as Value[],
  count_mode: ['random'] as Value[],
  slide_count: [6] as Value[],
  text_align: [language === 'he' ? 'right' : 'center'] as Value[],
  enhanced: [false] as Value[],
  authentic_mode: [false] as Value[],
  text_style: ['auto'] as Value[],
});
export type ChoiceKey = keyof ReturnType<typeof choicesIn>;

export interface Configuration {
  fixed: Record<FixedText, string> & { cta_platforms: string[] };
  choices: Record<ChoiceKey, Value[]>;
  reference_blocks: PictureGroup[];
}

export const defaultConfiguration = (language: string): Configuration => ({
  fixed: { ...fixedTexts, cta_platforms: [] },
  choices: choicesIn(language || 'he'),
  reference_blocks: [],
});

/** Reads a saved configuration. Fields that this version doesn't know are kept. */
export function readConfiguration(saved: unknown): Configuration {
  const { fixed, choices, reference_blocks, ...rest } = structuredClone(asRecord(saved));
  const usual = defaultConfiguration('');
  const none = Object.fromEntries(Object.keys(usual.choices).map((key) => [key, []]));
  const lists = Object.entries(asRecord(choices)).filter(([, list]) => Array.isArray(list));
  return {
    ...rest,
    fixed: { ...usual.fixed, ...asRecord(fixed) },
    choices: { ...none, ...Object.fromEntries(lists) } as Configuration['choices'],
    reference_blocks: asList(reference_blocks).map((entry) => {
      const { image_ids } = asRecord(entry);
      return { ...texts(entry, 'id', 'name', 'note'), image_ids: textList(image_ids) };
    }),
  };
}

/** Makes a configuration from what the owner entered for an earlier slideshow. `language` is used if that has none. */
export function configurationOf(
  { goal, saved }: { goal: string; saved: Record<string, unknown> },
  language: string,
): Configuration {
  const text = (key: string, otherwise = '') => asText(saved[key]) || otherwise;
  const usual = defaultConfiguration(text('language', language));
  const texts = Object.keys(fixedTexts).map((key) => [key, text(key, fixedTexts[key as FixedText])]);
  const first = (key: ChoiceKey, otherwise = usual.choices[key][0]) => [text(key, String(otherwise))];
  return {
    fixed: {
      ...Object.fromEntries(texts),
      goal: goal || text('goal'),
      cta_platforms: textList(saved.cta_platforms),
    } as Configuration['fixed'],
    choices: {
      narrative_device: first('narrative_device'),
      visual_style: first('visual_style'),
      content_style: first('content_style', 'storytelling'),
      x_ways_substyle: first('x_ways_substyle'),
      language: first('language'),
      research_kind: first('research_kind'),
      promotion_mode: first('promotion_mode'),
      with_graphics: [saved.with_graphics !== false],
      sales_bridge: [!!saved.sales_bridge],
      count_mode: first('count_mode'),
      slide_count: [asNumber(saved.slide_count) || 6],
      text_align: first('text_align', language === 'he' ? 'right' : 'center'),
      enhanced: [!!saved.enhanced],
      authentic_mode: [!!saved.authentic_mode],
      text_style: first('text_style'),
    },
    reference_blocks: [],
  };
}

/** Adds a value to the list or removes it. The last value can't be removed. */
export function toggled(list: Value[], value: Value): Value[] {
  const rest = list.filter((one) => one !== value);
  if (rest.length === list.length) return [...list, value];
  return rest.length ? rest : list;
}

export const choiceCombinations = ({ choices }: Configuration) =>
  Object.values(choices).reduce((product, list) => product * Math.max(1, list.length), 1);

const groupsWithPictures = ({ reference_blocks }: Configuration) =>
  reference_blocks.filter(({ image_ids }) => image_ids.length).length;

export const combinations = (configuration: Configuration) =>
  choiceCombinations(configuration) * Math.max(1, groupsWithPictures(configuration));

/** Whether the runs of an automation can differ at all. */
export const varies = (configuration: Configuration) =>
  Object.values(configuration.choices).some(({ length }) => length > 1) ||
  groupsWithPictures(configuration) > 1;
