// What a colleague does in the demo, by the kind of its work.
import type { Agent } from '../live-model/records.ts';

type Pair = readonly [english: string, hebrew: string];

export interface DemoWork {
  tool: string;
  goal: Pair;
  tick: Pair;
  /** "{name}" is the colleague. */
  find: Pair;
}

const KIND_RE = {
  finance: /כספ|חיוב|גבי|חשבונ|finance|billing|invoice|account/i,
  growth: /צמיח|growth|analytic|signup|דוח|report/i,
  reliability: /אמינות|תקל|קריס|reliab|uptime|incident/i,
  support: /שירות|משוב|support|service|customer|לקוח/i,
  security: /אבטח|security/i,
  quality: /איכות|quality|\bqa\b/i,
  marketing: /שיווק|סושיאל|פרסום|marketing|social|ads/i,
  sales: /מכיר|ליד|sales|lead/i,
  ops: /תפעול|ops|operation/i,
};
export type Kind = keyof typeof KIND_RE | 'generic';

export const KIND_ORDER: readonly Kind[] = [...(Object.keys(KIND_RE) as Kind[]), 'generic'];

export const kindOf = ({ name, role }: Agent): Kind =>
  (Object.keys(KIND_RE) as (keyof typeof KIND_RE)[]).find((kind) => KIND_RE[kind].test(`${name} ${role}`)) ??
  'generic';

export const DEMO_KINDS: Record<Kind, DemoWork> = {
  finance: {
    tool: 'entity.query',
    goal: ['Sum up this week’s income and open invoices', 'סיכום ההכנסות והחשבוניות הפתוחות של השבוע'],
    tick: ['Adding up the invoices', 'סוכם את החשבוניות'],
    find: [
      '**{name}:** income is up 8%, and two invoices are overdue.',
      '**{name}:** ההכנסות עלו ב־8%, ושתי חשבוניות באיחור.',
    ],
  },
  growth: {
    tool: 'analytics.query',
    goal: ['Show what drove this week’s growth', 'מה הניע את הצמיחה השבוע'],
    tick: ['Comparing the sign-ups', 'משווה את ההרשמות'],
    find: [
      '**{name}:** 41 new sign-ups, most of them from the newsletter.',
      '**{name}:** 41 הרשמות חדשות, רובן מהניוזלטר.',
    ],
  },
  reliability: {
    tool: 'logs.search',
    goal: ['Check this week’s errors and outages', 'בדיקת התקלות של השבוע'],
    tick: ['Reading the error log', 'קורא את יומן השגיאות'],
    find: [
      '**{name}:** no outages; one slow page is already fixed.',
      '**{name}:** ללא תקלות; דף איטי אחד כבר תוקן.',
    ],
  },
  support: {
    tool: 'inbox.search',
    goal: ['Find out what customers are waiting for', 'מה הלקוחות מחכים לו'],
    tick: ['Reading the open requests', 'קורא את הפניות הפתוחות'],
    find: [
      '**{name}:** three customers are waiting for an answer since yesterday.',
      '**{name}:** שלושה לקוחות מחכים לתשובה מאתמול.',
    ],
  },
  security: {
    tool: 'security.events',
    goal: ['Look for unusual sign-ins', 'חיפוש כניסות חריגות'],
    tick: ['Going through the sign-ins', 'עובר על הכניסות'],
    find: ['**{name}:** every sign-in this week looks normal.', '**{name}:** כל הכניסות השבוע נראות תקינות.'],
  },
  quality: {
    tool: 'quality.review',
    goal: ['Review this week’s answers', 'סקירת התשובות של השבוע'],
    tick: ['Checking a sample of answers', 'בודק מדגם של תשובות'],
    find: [
      '**{name}:** 19 of 20 answers were right and complete.',
      '**{name}:** 19 מתוך 20 תשובות היו נכונות ומלאות.',
    ],
  },
  marketing: {
    tool: 'ads.insights',
    goal: ['Tell which campaigns work', 'אילו קמפיינים עובדים'],
    tick: ['Comparing the campaigns', 'משווה בין הקמפיינים'],
    find: [
      '**{name}:** the spring campaign brings in twice as much as it costs.',
      '**{name}:** קמפיין האביב מכניס פי שניים ממה שהוא עולה.',
    ],
  },
  sales: {
    tool: 'crm.search',
    goal: ['List the deals that can close this week', 'העסקאות שאפשר לסגור השבוע'],
    tick: ['Going through the open deals', 'עובר על העסקאות הפתוחות'],
    find: [
      '**{name}:** four deals are ready to close; one needs a call today.',
      '**{name}:** ארבע עסקאות מוכנות לסגירה; אחת צריכה שיחה היום.',
    ],
  },
  ops: {
    tool: 'tasks.list',
    goal: ['Check what is behind schedule', 'מה מתעכב'],
    tick: ['Reading the open tasks', 'קורא את המשימות הפתוחות'],
    find: [
      '**{name}:** one delivery is late, and the customer knows.',
      '**{name}:** משלוח אחד מתעכב, והלקוח יודע.',
    ],
  },
  generic: {
    tool: 'memory.search',
    goal: ['Collect what happened this week', 'איסוף מה שקרה השבוע'],
    tick: ['Looking back at the week', 'מסתכל על השבוע שהיה'],
    find: ['**{name}:** everything that was planned is done.', '**{name}:** כל מה שתוכנן בוצע.'],
  },
};

/** A helper of the manager's own. */
export const DEMO_EPH: DemoWork & { name: Pair } = {
  tool: 'web.search',
  name: ['Market scan', 'סריקת שוק'],
  goal: ['Find out what competitors launched this week', 'מה המתחרים השיקו השבוע'],
  tick: ['Reading five sources', 'קורא חמישה מקורות'],
  find: ['**Competitors:** two of them launched new features.', '**מתחרים:** שניים מהם השיקו יכולות חדשות.'],
};

export const DEMO_TOOLS: Record<string, Pair> = {
  'entity.query': ['app data', 'נתוני האפליקציה'],
  'analytics.query': ['analytics', 'אנליטיקה'],
  'logs.search': ['error logs', 'לוג שגיאות'],
  'inbox.search': ['the inbox', 'תיבת הפניות'],
  'security.events': ['the security log', 'יומן האבטחה'],
  'quality.review': ['quality checks', 'בדיקות איכות'],
  'ads.insights': ['ad results', 'תוצאות המודעות'],
  'crm.search': ['the CRM', 'ה-CRM'],
  'tasks.list': ['tasks', 'משימות'],
  'memory.search': ['memory', 'הזיכרון'],
  'web.search': ['web search', 'חיפוש ברשת'],
};
