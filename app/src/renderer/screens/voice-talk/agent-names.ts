// Agents carry the platform's Hebrew job titles. The screen shows the area of work instead.

const AREA: Record<string, string> = {
  'עוזר אישי': 'סיוע אישי',
  'מנהל סושיאל': 'ניהול סושיאל',
  'מנהל/ת סגירת עסקאות': 'סגירת עסקאות',
  'רכז/ת מדיניות ביטולים': 'טיפול בביטולים',
  'רכז/ת פורמולות': 'ניהול פורמולות',
  'רכז/ת חידושים ושימור': 'חידוש מנויים ושימור לקוחות',
  'רכז/ת תיעוד': 'תיעוד',
  'רכז/ת קופות חולים': 'תיאום מול קופות חולים',
  'רכז/ת חומרים ורכש': 'חומרים ורכש',
  'קצין/ת מועדים והגשות': 'מועדים והגשות',
  'כותב/ת הצעות': 'כתיבת הצעות',
  'מנהל תפעול': 'תפעול',
  'רכז/ת תיאום ויומן': 'תיאום ויומן',
  'מנהל מקום האירוח': 'ניהול מקום האירוח',
  'מנהל צוות': 'ניהול הצוות',
  'ראש צוות מכירות': 'ניהול צוות המכירות',
  'עוזר אישי ראשי': 'סיוע אישי ראשי',
  'נציג שירות': 'שירות לקוחות',
  'עוזר כללי': 'סיוע כללי',
  'מנהל/ת הצוות': 'ניהול הצוות',
};

const SEPARATOR = ' · ';

/** The first part is the agent's own name. */
export const agentName = (name: string) =>
  name
    .split(SEPARATOR)
    .map((part, at) => (at ? agentRole(part) : part))
    .join(SEPARATOR);

export const agentRole = (role: string) => (Object.hasOwn(AREA, role.trim()) ? AREA[role.trim()]! : role);
