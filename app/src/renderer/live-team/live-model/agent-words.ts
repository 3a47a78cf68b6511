// How agents are named and described in texts.
import { normName, shortName, str } from '../page/text.ts';
import { LANG, RTL } from '../words/language.ts';
import { hasWord, t } from '../words/words.ts';
import type { Agent } from './records.ts';
import { isManager } from './store.ts';

/** An agent's role, translated if it is one of the platform's standard roles. Empty if it only repeats the name. */
export function roleOf({ role, name }: Agent): string {
  if (!role || normName(role) === normName(name)) return '';
  const key = `role_${normName(role)}`;
  return hasWord(key) ? t(key) : role;
}

/**
 * The name of an agent's department. On right-to-left pages, a department's English name from a template is replaced by
 * the agent's field `department`.
 */
export function deptLabel({ meta }: Agent): string {
  const first = Array.isArray(meta.department_ids) ? str(meta.department_ids[0]) : '';
  const isForeign = RTL && !/[^\0-\x7f]/.test(first);
  return first && !isForeign ? first : str(meta.department);
}

/** What a sentence calls an agent: "Agent manager", else its role, or its name if it has no role. */
export const sayName = (agent: Agent) =>
  isManager(agent) ? t('mgr') : roleOf(agent) || shortName(agent.name);

/** Feminine forms of Hebrew texts, which are written in the masculine. The keys must match those texts exactly. */
const HE_F: Record<string, string> = {
  'עובד עכשיו': 'עובדת עכשיו',
  'ממתין לצוות': 'ממתינה לצוות',
  'דורש טיפול': 'דורשת טיפול',
  נכשל: 'נכשלה',
  נחסם: 'נחסמה',
  זמין: 'זמינה',
  כבוי: 'כבויה',
  הושלם: 'סיימה',
  'קיבל את המשימה': 'קיבלה את המשימה',
  'התחיל לעבוד': 'התחילה לעבוד',
  'קורא את הבקשה': 'קוראת את הבקשה',
  'בוחר את הצעד הבא': 'בוחרת את הצעד הבא',
  'משתמש בכלים': 'משתמשת בכלים',
  'קורא את התוצאות': 'קוראת את התוצאות',
  'מחלק את העבודה': 'מחלקת את העבודה',
  'עובר על התוצאות של הצוות': 'עוברת על התוצאות של הצוות',
  'מסכם את התוצאות': 'מסכמת את התוצאות',
  'כותב את התשובה': 'כותבת את התשובה',
  'בודק את התוצאה': 'בודקת את התוצאה',
  סיים: 'סיימה',
  'נעצר בשגיאה': 'נעצרה בשגיאה',
  'לא הצליח לסיים': 'לא הצליחה לסיים',
  עובד: 'עובדת',
  'עובד עכשיו על משימה אחרת.': 'עובדת עכשיו על משימה אחרת.',
  'מסר תוצאה': 'מסרה תוצאה',
  'כותב תשובה': 'כותבת תשובה',
  'שולח את המשימה': 'שולחת את המשימה',
};

const HE_F_PREFIX: (readonly [masculine: string, feminine: string])[] = [
  ['מעביר משימה אל ', 'מעבירה משימה אל '],
  ['מסר: ', 'מסרה: '],
  ['מנהל ', 'מנהלת '],
];

/** A text about an agent, in the feminine if the agent is female. Only Hebrew has such forms. */
export function forAgent(agent: Agent | undefined, text: string): string {
  if (LANG !== 'he' || agent?.meta.gender !== 'f') return text;
  if (Object.hasOwn(HE_F, text)) return HE_F[text]!;
  const [written, feminine] = HE_F_PREFIX.find(([start]) => text.startsWith(start)) ?? ['', ''];
  return feminine + text.slice(written.length);
}
