// The choices for a slideshow. The ids are sent to the platform; the owner sees the words for them.
import type { WordKeyOf } from './words.ts';
import { t } from './words.ts';

export const VISUAL_STYLES = [
  'bold_gradient',
  'minimal_clean',
  'photographic',
  'meme_screenshot',
  'editorial_magazine',
  'dark_neon',
  'pastel_soft',
  'threed_render',
  'tiktok_native_photo',
  'tiktok_text_chip',
  'camera_roll_dump',
] as const;

const SLIDESHOW_TEMPLATES = {
  'study-tools': '📚',
  'ai-recommender': '🤖',
  'money-savings': '💰',
  'job-search': '💼',
  'girl-selfcare': '🧖‍♀️',
  'ten-minute-changes': '⏱️',
  'girls-therapy': '💬',
  'academic-weapon': '🎓',
  'marathon-tips': '🏃',
  'food-deals': '🍔',
  'god-says': '🙏',
  'christian-advice': '✝️',
  'bible-verses': '📖',
  'start-over-with-god': '🌅',
  'christian-tok': '✨',
} as const;

export const CONTENT_STYLES = [
  'x_ways',
  'educational',
  'countdown_ranking',
  'storytelling',
  'personal_rules',
  'pov_relatable',
  'tips_with_proof',
  'x_steps',
  'hot_take',
  'web_researched',
  'storybook_story',
  'micro_story',
  'listicle',
  'before_after',
  'problem_solution',
  'myth_busting',
  'confession_reframe',
  'truth_bombs',
  'micro_actions_loop',
  'local_list',
  'vibe_list',
] as const;

export const X_WAYS_SUBSTYLES = [
  'auto',
  'informative',
  'belief_flip',
  'mistakes',
  'insider_secrets',
  'countdown_rank',
  'lazy_shortcuts',
  'self_test',
] as const;

export const NARRATIVE_DEVICES = [
  'auto',
  'metaphor',
  'historical_figure',
  'fictional_story',
  'famous_quote',
  'personal_confession',
  'fable_parable',
  'myth_legend',
  'everyday_analogy',
  'case_study',
  'conversation',
  'what_if',
  'shocking_stat',
  'contrarian_truth',
  'day_in_life',
  'myth_vs_reality',
] as const;

export const FORMATS = ['tiktok', 'ig_portrait', 'ig_square'] as const;
const ROLES = 'hook way step problem agitate build bridge story twist solution cta slide'.split(' ');

/** The width and height of a format, as in CSS. An unknown format is upright. */
export const aspectOf = (format: string) =>
  ({ ig_portrait: '4 / 5', ig_square: '1 / 1' })[format] ?? '9 / 16';
/** How many of the owner's photos a slideshow can hold. */
export const photoLimit = (format: string) => (format.startsWith('ig_') ? 10 : 14);

interface Option {
  value: string;
  label: string;
}

/** The choices with these ids. `family` stands in the keys of their texts, such as "cr_gr_vs_…" for "vs". */
export const optionsOf = (ids: readonly string[], family: 'vs' | 'cs' | 'xw' | 'fmt' | 'nd'): Option[] =>
  ids.map((value) => ({ value, label: nameOf(family, value) }));

export const nameOf = (family: 'vs' | 'cs' | 'xw' | 'fmt' | 'nd' | 'role', id: string) => {
  const known: readonly string[] = {
    vs: VISUAL_STYLES,
    cs: CONTENT_STYLES,
    xw: X_WAYS_SUBSTYLES,
    fmt: FORMATS,
    nd: NARRATIVE_DEVICES,
    role: ROLES,
  }[family];
  return known.includes(id) ? t(`cr_gr_${family}_${id}` as WordKeyOf) : id;
};

export const templateOptions = (): Option[] => [
  { value: '', label: t('cr_gr_tpl_none') },
  ...Object.entries(SLIDESHOW_TEMPLATES).map(([value, emoji]) => ({
    value,
    label: `${emoji} ${t(`cr_gr_tpl_${value.replaceAll('-', '_')}` as WordKeyOf)}`,
  })),
];
