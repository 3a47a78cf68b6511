// Rates how well a lead, a caller with confirmed details, fits the criteria of the agent that took the call.
import { randomUUID } from 'node:crypto';
import { isAbout } from './flow-engine.ts';
import { timeOf, type Assessment, type Lead, type Profile } from './records.ts';

const RATINGS = ['met', 'partial', 'met', 'met', 'not_met'];
const WORTH: Record<string, number> = { met: 1, partial: 0.5, not_met: 0 };
const REASONS: Record<string, [english: string, hebrew: string]> = {
  met: ['The caller said so clearly.', 'הפונה אמר זאת במפורש.'],
  partial: ['There’s a hint, but no clear answer.', 'יש רמז, אבל אין תשובה ברורה.'],
  not_met: ['What the caller said speaks against it.', 'דברי הפונה מעידים אחרת.'],
  unknown: ['It didn’t come up in the call.', 'הנושא לא עלה בשיחה.'],
};

/**
 * Rates a lead without an AI model: each criterion uses the detail that it mentions, and ratings vary from lead to
 * lead.
 */
export function assess(lead: Lead, { draft, version }: Profile, at?: number): Assessment {
  const { guidance, criteria } = draft.qualification!;
  const say = (english: string, hebrew: string) => (draft.language === 'he' ? hebrew : english);
  const known = lead.run.document.fields.filter(({ key }) => lead.facts[key]);
  const seed = [...lead.id].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const ratings = criteria.map(({ id, title, instructions }, at) => {
    const evidence = known.find(({ label }) => isAbout(`${title} ${instructions}`, label));
    const rating = evidence ? RATINGS[(seed + at) % RATINGS.length]! : 'unknown';
    return {
      ...{ criterion_id: id, title, rating, reason: say(...REASONS[rating]!) },
      evidence_fields: evidence ? [evidence.key] : [],
    };
  });
  const rated = criteria.filter((_, at) => ratings[at]!.rating !== 'unknown');
  const weightOf = (list: typeof criteria) => list.reduce((sum, { weight }) => sum + weight, 0);
  const worth = criteria.reduce((sum, { weight }, at) => sum + weight * (WORTH[ratings[at]!.rating] ?? 0), 0);
  const open = ratings.filter(({ rating }) => rating !== 'met').map(({ title }) => title);
  return {
    id: `assessment-${randomUUID()}`,
    created_at: timeOf(at),
    revision_id: `draft:${version}`,
    result: {
      score: rated.length ? Math.round((worth / weightOf(rated)) * 100) : null,
      coverage: Math.round((weightOf(rated) / weightOf(criteria)) * 100),
      summary: open.length
        ? say('This could fit. Some answers are still missing.', 'יש סיכוי להתאמה. חסרות עוד כמה תשובות.')
        : say('Everything you look for was confirmed in the call.', 'כל מה שחיפשת אושר בשיחה.'),
      rubric: { guidance, criteria },
      ratings: ratings.map(({ title: _, ...rating }) => rating),
      missing_information: open,
      next_step: open.length
        ? say(`Call back and ask about: ${open.join(', ')}.`, `להתקשר ולברר: ${open.join(', ')}.`)
        : say('Send an offer today.', 'לשלוח הצעה עוד היום.'),
    },
  };
}
