// Hebrew job titles are masculine or feminine, which doesn't suit an agent. So the platform's titles are shown as areas
// of work ("operations" for "operations manager"). Titles that the owner has typed stay as they are.

const HEBREW_AREA_BY_PLATFORM_TITLE: ReadonlyMap<string, string> = new Map([
  ['עוזר אישי', 'סיוע אישי'],
  ['מנהל סושיאל', 'ניהול סושיאל'],
  ['מנהל/ת סגירת עסקאות', 'סגירת עסקאות'],
  ['רכז/ת מדיניות ביטולים', 'טיפול בביטולים'],
  ['רכז/ת פורמולות', 'ניהול פורמולות'],
  ['רכז/ת חידושים ושימור', 'חידוש מנויים ושימור לקוחות'],
  ['רכז/ת תיעוד', 'תיעוד'],
  ['רכז/ת קופות חולים', 'תיאום מול קופות חולים'],
  ['רכז/ת חומרים ורכש', 'חומרים ורכש'],
  ['קצין/ת מועדים והגשות', 'מועדים והגשות'],
  ['כותב/ת הצעות', 'כתיבת הצעות'],
  ['מנהל תפעול', 'תפעול'],
  ['רכז/ת תיאום ויומן', 'תיאום ויומן'],
  ['מנהל מקום האירוח', 'ניהול מקום האירוח'],
  ['מנהל צוות', 'ניהול הצוות'],
  ['ראש צוות מכירות', 'ניהול צוות המכירות'],
  ['עוזר אישי ראשי', 'סיוע אישי ראשי'],
  ['נציג שירות', 'שירות לקוחות'],
  ['עוזר כללי', 'סיוע כללי'],
  ['מנהל/ת הצוות', 'ניהול הצוות'],
]);

const NAME_SEPARATOR = ' · ';
const DESCRIPTION_SEPARATOR = ' — ';
/**
 * If an agent's texts were changed for display, its copy keeps the platform's texts under this key. Spreading the copy
 * or converting it to JSON leaves them out.
 */
const STORED = Symbol('agentStoredText');

type Field = 'name' | 'role' | 'description';
type AgentText = Partial<Record<Field, unknown>>;
type Shown = AgentText & { [STORED]?: AgentText };

interface AgentTextSnapshot {
  shown?: AgentText;
  stored?: AgentText;
}

const areaOf = (title: string) => HEBREW_AREA_BY_PLATFORM_TITLE.get(title.trim()) ?? title;

/** Makes a function that maps strings and returns all other values unchanged. */
const ofText =
  (map: (text: string) => string) =>
  <Value>(value: Value) =>
    (typeof value === 'string' ? map(value) : value) as Value extends string ? string : Value;

export const agentRoleText = ofText(areaOf);

/** An agent's name as the window shows it: areas of work replace the job titles after the first " · ". */
export const agentNameText = ofText((name) =>
  name
    .split(NAME_SEPARATOR)
    .map((part, at) => (at ? areaOf(part) : part))
    .join(NAME_SEPARATOR),
);

export const agentDescriptionText = ofText((description) => {
  const at = description.indexOf(DESCRIPTION_SEPARATOR);
  return at > 0 ? areaOf(description.slice(0, at)) + description.slice(at) : areaOf(description);
});

const MAP_BY_FIELD = new Map<string, (value: unknown) => unknown>([
  ['name', agentNameText],
  ['role', agentRoleText],
  ['description', agentDescriptionText],
]);

/** A copy of the agent with its texts as the window shows them. Returns the same object if no text changes. */
export function withAgentRoleText<Agent>(agent: Agent): Agent {
  if (!isObject(agent)) return agent;
  const changes = [...MAP_BY_FIELD]
    .map(([field, map]) => [field, map(agent[field])] as const)
    .filter(([field, shown]) => !Object.is(shown, agent[field]));
  return changes.length ? keepStored({ ...agent, ...Object.fromEntries(changes) }, agent) : agent;
}

/** For a form that edits an agent: the agent's texts as shown and as stored. Null if they are the same. */
export function agentTextSnapshot(agent: unknown): AgentTextSnapshot | null {
  const stored = isObject(agent) && (agent as Shown)[STORED];
  return stored ? { shown: textOf(agent), stored: { ...stored } } : null;
}

/**
 * The value to save for a field of the form. If the owner hasn't changed the field, this is the platform's text, since
 * agents find each other by it.
 */
export function agentTextToSave<Value>(snapshot: AgentTextSnapshot | null, field: Field, value: Value) {
  const [shown, stored] = [snapshot?.shown?.[field], snapshot?.stored?.[field]];
  const isUntouched = typeof value === 'string' && typeof shown === 'string' && value.trim() === shown.trim();
  return isUntouched && typeof stored === 'string' ? stored : value;
}

/** Adds the texts as the platform stores them to a copy whose texts were changed. `source` may be such a copy. */
function keepStored<Copy extends object>(copy: Copy, source: Shown): Copy {
  return Object.defineProperty(copy, STORED, { value: source[STORED] ?? textOf(source) });
}

const textOf = ({ name, role, description }: AgentText) => ({ name, role, description });

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
