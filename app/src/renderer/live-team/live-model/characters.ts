// Which of the 39 drawn characters each agent gets when the owner prefers them to portraits.
import { anyWordOf, hashStr, str } from '../page/text.ts';
import type { Agent } from './records.ts';

const AI_KEYS = {
  executive: ['ceo'],
  marketing: ['cmo', 'organic', 'paid', 'social', 'email', 'webinar', 'seo'],
  sales: ['sales', 'followup', 'closer', 'crm'],
  creative: ['creative', 'designer', 'video', 'copy', 'brand'],
  legal: ['legal', 'contracts', 'privacy', 'refunds'],
  finance: ['cfo', 'bookkeeping', 'collections', 'analyst'],
  students: ['students', 'support', 'mentors', 'retention'],
  operations: ['coo', 'projects', 'events', 'hr'],
  tech: ['cto', 'automation', 'web'],
  strategy: ['strategy', 'research', 'data'],
} as const;

type Area = keyof typeof AI_KEYS;
const areas = Object.keys(AI_KEYS) as Area[];
const AI_ALL: readonly string[] = Object.values(AI_KEYS).flat();

export const AI_HUE: Record<Area, number> = {
  executive: 44,
  marketing: 14,
  sales: 40,
  creative: 300,
  legal: 222,
  finance: 150,
  students: 340,
  operations: 175,
  tech: 195,
  strategy: 252,
};

/** Words that tell an agent's area of work; the first match counts. See `anyWordOf`. */
const AI_WORDS: [Area, string][] = [
  ['executive', 'מנכ|=ceo|chief executive|managing director|general manager'],
  ['legal', 'משפט|עורך דין|עורכת דין|חוזה|חוזים|פרטיות|רגולצ|=legal|^law|contract|privacy|compliance'],
  ['finance', 'כספ|חשבונ|גבי|תקציב|תשלומ|=cfo|financ|account|bookkeep|billing|invoice|budget|payment'],
  ['sales', 'מכיר|לידים|סגיר|=crm|sales|^lead|closer|^deal'],
  [
    'marketing',
    'שיווק|קמפיין|פרסום|סושיאל|דיוור|ניוזלטר|וובינר|=seo|market|campaign|social|newsletter|webinar|growth',
  ],
  [
    'creative',
    'קריאייט|עיצוב|מעצב|גרפ|וידאו|סרטונ|קופי|מותג|creative|design|graphic|video|copy|brand|content',
  ],
  [
    'students',
    'תלמיד|קורס|מנטור|ליווי|שירות|תמיכ|לקוחות|קהיל|student|course|mentor|support|customer|communit|retention',
  ],
  ['operations', 'תפעול|פרויקט|אירוע|משאבי אנוש|גיוס|=hr|=coo|operation|project|event|recruit|logistic'],
  ['tech', 'טכנולוג|אוטומצ|מפתח|מהנדס|אתר|=cto|^tech|automation|develop|engineer|website'],
  ['strategy', 'אסטרטג|מחקר|מתחר|דאטה|נתונ|אנליסט|strategy|research|compet|^data|analy'],
];

const patterns = AI_WORDS.map(([area, words]) => [area, anyWordOf(words.split('|'))] as const);

/** An agent's area of work; empty if unknown. */
export function aiBucket({ role, name, description, meta }: Agent): Area | '' {
  const named = str(meta.team_area);
  if (areas.includes(named as Area)) return named as Area;
  const byCharacter = areas.find((area) => (AI_KEYS[area] as readonly string[]).includes(str(meta.team_key)));
  if (byCharacter) return byCharacter;
  const texts = [role, str(meta.department), name, description].join(' ');
  return patterns.find(([, pattern]) => pattern.test(texts))?.[0] ?? '';
}

const charactersOf = (agent: Agent): readonly string[] => {
  const area = aiBucket(agent);
  return area ? AI_KEYS[area] : AI_ALL;
};

const AI_PICKED = new Map<string, string>();

/** Gives each agent its own character while unused characters are left, preferably one that fits the agent's work. */
export function aiAssign(agents: readonly Agent[]): ReadonlyMap<string, string> {
  AI_PICKED.clear();
  const orderOf = ({ meta }: Agent) => Number(meta.team_order) || 0;
  const inOrder = [...agents].sort(
    (one, other) => orderOf(one) - orderOf(other) || (one.id < other.id ? -1 : Number(one.id > other.id)),
  );
  const taken = new Set<string>();
  function pick({ id }: Agent, key: string) {
    AI_PICKED.set(id, key);
    taken.add(key);
  }
  for (const agent of inOrder) {
    const own = str(agent.meta.team_key);
    if (AI_ALL.includes(own) && !taken.has(own)) pick(agent, own);
  }
  for (const agent of inOrder) {
    if (AI_PICKED.has(agent.id)) continue;
    const hash = hashStr(agent.id);
    const from = (keys: readonly string[]) => {
      const start = hash % keys.length;
      return [...keys.slice(start), ...keys.slice(0, start)];
    };
    const own = from(charactersOf(agent));
    pick(agent, [...own, ...from(AI_ALL)].find((key) => !taken.has(key)) ?? own[0]!);
  }
  return AI_PICKED;
}

/** The picture of an agent's character: the one drawn for this agent, else the one that `aiAssign` has chosen. */
export function aiAvatar(agent: Agent): string {
  const drawn = str(agent.meta.ai_avatar_url);
  if (drawn.startsWith('/api/uploads/')) return drawn;
  const keys = charactersOf(agent);
  const key = AI_PICKED.get(agent.id) ?? keys[hashStr(agent.id) % keys.length];
  return `/api/uploads/agent-avatars/ai_${key}.jpg`;
}
