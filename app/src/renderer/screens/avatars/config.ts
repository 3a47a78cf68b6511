// The configuration of a new avatar, comparisons of two configurations, and the tab on which each field is.
import { asList, asText } from '../host/index.ts';
import { lookupLanguage } from '../../words/lookup.ts';
import { languages } from './languages.ts';
import type { Config } from './records.ts';

/** The order of the fields matters, since configurations are compared as text. */
export const freshConfig = (): Config => ({
  name: '',
  instructions: '',
  knowledge: '',
  greeting: '',
  language: languages.some((code) => code === lookupLanguage()) ? lookupLanguage() : 'en',
  source: 'existing',
  media_url: '',
  voice_name: '',
  voice_id: '',
  face_id: '',
  rights_confirmed: false,
  allowed_origins: [],
  max_call_duration: 300,
  daily_call_limit_per_user: 5,
});

export const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Like `same`, but faster: fields that hold the same text, which may be long, aren't turned into JSON. */
export function isSameConfig(one: Config, other: Config): boolean {
  const keys = Object.keys(one);
  return (
    keys.join() === Object.keys(other).join() &&
    keys.every((key) => one[key] === other[key] || same(one[key], other[key]))
  );
}

/** Whether `kept` has all fields of `sent` with the same values. Other fields of `kept` don't matter. */
export const includesAll = (kept: Config, sent: Config) =>
  Object.keys(sent).every((key) => same(kept[key], sent[key]));

/** The fields that differ, or that only one side has, in alphabetical order. */
export const changedFields = (one: Config, other: Config): string[] =>
  [...new Set([...Object.keys(one), ...Object.keys(other)])]
    .sort()
    .filter((key) => !same(one[key], other[key]));

/** The saved configuration, with the owner's changes since `base` put on top. */
export function rebased(draft: Config, base: Config, saved: Config): Config {
  const own = changedFields(draft, base);
  const next: Record<string, unknown> = { ...saved };
  for (const key of own) {
    if (key in draft) next[key] = draft[key];
    else delete next[key];
  }
  return next;
}

export const linesOf = (value: unknown): string[] => asList(value).map(asText);

const cleanLines = (value: unknown) =>
  linesOf(value)
    .map((line) => line.trim())
    .filter(Boolean);

/** The configuration as it is sent: lists of websites without empty lines and surrounding blanks. */
export function cleaned(config: Config): Config {
  const { interaction } = config;
  return {
    ...config,
    ...('allowed_origins' in config && { allowed_origins: cleanLines(config.allowed_origins) }),
    ...(!!interaction && {
      interaction: { ...interaction, image_domains: cleanLines((interaction as Config).image_domains) },
    }),
  };
}

export const isRivedo = (config: Config) => config.engine === 'rivedo';

const tabOfField: Record<string, TabKey> = {
  ...namesOf('appearance', 'name source face_id media_url voice_name voice_id rights_confirmed'),
  ...namesOf('behavior', 'instructions knowledge greeting language'),
  ...namesOf('embed', 'allowed_origins max_call_duration daily_call_limit_per_user'),
  ...namesOf('experience', 'experience'),
  ...namesOf('interactions', 'interaction'),
};

function namesOf(tab: TabKey, names: string) {
  return Object.fromEntries(names.split(' ').map((name) => [name, tab]));
}

export const tabKeys = [
  'appearance',
  'behavior',
  'experience',
  'interactions',
  'live',
  'activity',
  'embed',
  'review',
] as const;
export type TabKey = (typeof tabKeys)[number];

/** The tab with a field, such as "greeting" or "interaction.capture_fields.0.label". Undefined for an unknown field. */
export const fieldTab = (field: string): TabKey | undefined => {
  const [top = ''] = field.split('.');
  const isWhole = field === top || top === 'experience' || top === 'interaction';
  return isWhole && Object.hasOwn(tabOfField, top) ? tabOfField[top] : undefined;
};
