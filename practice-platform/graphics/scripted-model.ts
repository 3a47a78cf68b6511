// Replaces the AI models: writes concepts for a goal, and decides how the image for a prompt looks.
import type { Drawing } from '../media/drawn-pictures.ts';

const angles = [
  ['Pain', 'Tired of bread that’s stale by noon?', 'נמאס מלחם שמתייבש עד הצהריים?'],
  ['Outcome', 'The smell that gets everyone to the table', 'הריח שמביא את כולם לשולחן'],
  ['Gap', 'One rise away from real bread', 'תפיחה אחת מלחם אמיתי'],
  ['Action', 'Order by Thursday, pick up warm', 'מזמינים עד חמישי, אוספים חם'],
  ['Proof', '412 neighbors can’t be wrong', '412 שכנים לא טועים'],
  ['Hook', 'We start at 3 a.m. so you don’t have to', 'אנחנו מתחילים ב־3 בבוקר במקומך'],
  ['Trust', 'Flour, water, salt and 24 hours', 'קמח, מים, מלח ו־24 שעות'],
  ['Offer', 'Your second loaf is on us', 'הכיכר השנייה עלינו'],
] as const;

/**
 * Makes as many concepts as requested. Each has a prompt for an image, with a headline in the requested language and
 * with the image's format.
 */
export function conceptsFor(request: Record<string, unknown>) {
  const { count, language, target_ratio, target_direction } = request;
  return Array.from({ length: Number(count) || 1 }, (_, at) => {
    const [angle, english, hebrew] = angles[at % angles.length]!;
    const headline = language === 'he' ? hebrew : english;
    return {
      angle,
      visualPrompt: `A sunlit bakery table with a fresh loaf in front, and the headline “${headline}”. Format: ${String(target_ratio)}. ${String(target_direction)}`,
    };
  });
}

const shapes: Record<string, string> = {
  youtube_thumbnail: '16:9',
  instagram_story: '9:16',
  instagram_carousel: '4:5',
  whatsapp_status: '9:16',
  tiktok_reel: '9:16',
  linkedin_feed: '4:5',
  google_display: '16:9',
  website_hero: '16:9',
};
const breads = [
  'Rye',
  'Challah',
  'Olive bread',
  'Baguette',
  'Sesame bagel',
  'Walnut loaf',
  'Focaccia',
  'Spelt',
];
const days = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday'];

/**
 * A prompt for each image of a bulk run, which makes several images from one brief. If the brief contains "one fails",
 * the third one fails.
 */
export function planFor({ brief, count, target }: Record<string, unknown>) {
  const hasFailure = /one fails/i.test(String(brief));
  return Array.from({ length: Number(count) || 1 }, (_, at) => {
    const [bread, day] = [breads[at % breads.length]!, days[Math.floor(at / breads.length) % days.length]!];
    const failure = hasFailure && at === 2 ? ' Please fail.' : '';
    return {
      angle: `${bread}, ${day}`,
      visualPrompt: `${bread} on a wooden board, with the words “${bread}, fresh on ${day}”.${failure} Format: ${shapes[String(target)] ?? '1:1'}`,
    };
  });
}

/** Reads from the prompt the last ratio it names, such as "16:9", the words in quotes, and requested corrections. */
export function drawingOf(prompt: string, seed: number): Drawing {
  const notes = /Apply only these user notes:\n([\s\S]*?)\nOriginal image prompt:/.exec(prompt)?.[1];
  const quoted = /[“"״]([^”"״]{3,90})[”"״]/.exec(prompt)?.[1];
  const [first = ''] = prompt.split(/[.\n]/, 1);
  return {
    ratio: prompt.match(/\b\d{1,2}:\d{1,2}\b/g)?.at(-1) ?? '1:1',
    headline: quoted ?? first.slice(0, 70),
    line: notes,
    seed,
  };
}
