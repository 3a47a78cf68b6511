// How well a lead fits, by the criteria of its agent.
import { randomUUID } from 'node:crypto';
import { timeOf, type Assessment, type Lead, type Profile } from './records.ts';

const RATINGS = ['met', 'partial', 'met', 'unknown', 'not_met'];
const WORTH: Record<string, number> = { met: 1, partial: 0.5, not_met: 0 };
const REASONS: Record<string, [english: string, hebrew: string]> = {
  met: ['The caller said so clearly.', 'הפונה אמר זאת במפורש.'],
  partial: ['There’s a hint, but no clear answer.', 'יש רמז, אבל אין תשובה ברורה.'],
  not_met: ['What the caller said speaks against it.', 'דברי הפונה מעידים אחרת.'],
  unknown: ['It didn’t come up in the call.', 'הנושא לא עלה בשיחה.'],
};

/** Without a model: the ratings differ from lead to lead and stay the same for each. */
export function assess(lead: Lead, { draft, version }: Profile, at?: number): Assessment {
  const { guidance, criteria } = draft.qualification!;
  const say = (english: string, hebrew: string) => (draft.language === 'he' ? hebrew : english);
  const known = Object.keys(lead.facts);
  const seed = [...lead.id].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const ratings = criteria.map(({ id, title }, at) => {
    const rating = RATINGS[(seed + at) % RATINGS.length]!;
    return {
      ...{ criterion_id: id, title, rating, reason: say(...REASONS[rating]!) },
      evidence_fields: rating === 'unknown' ? [] : known.slice(at % known.length).slice(0, 1),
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
