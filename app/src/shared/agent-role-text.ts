// A Hebrew job title is masculine or feminine, and an agent is neither. So a title that the platform wrote is shown as
// the area of work it stands for. What the owner typed stays as it is.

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
/** On a shown copy. It isn't enumerable, so neither a spread nor JSON takes it anywhere. */
const STORED = Symbol('agentStoredText');

type Field = 'name' | 'role' | 'description';
type AgentText = Partial<Record<Field, unknown>>;
type Shown = AgentText & { [STORED]?: AgentText };

export interface AgentTextSnapshot {
  shown?: AgentText;
  stored?: AgentText;
}

const areaOf = (title: string) => HEBREW_AREA_BY_PLATFORM_TITLE.get(title.trim()) ?? title;

/** Whatever is no text comes back as it is. */
const ofText =
  (map: (text: string) => string) =>
  <Value>(value: Value) =>
    (typeof value === 'string' ? map(value) : value) as Value extends string ? string : Value;

export const agentRoleText = ofText(areaOf);

/** The first part is the agent's own name, whatever it looks like. */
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

/** The very same object when there is nothing to map. */
export function withAgentRoleText<Agent>(agent: Agent): Agent {
  if (!isObject(agent)) return agent;
  const changes = [...MAP_BY_FIELD]
    .map(([field, map]) => [field, map(agent[field])] as const)
    .filter(([field, shown]) => !Object.is(shown, agent[field]));
  return changes.length ? keepStored({ ...agent, ...Object.fromEntries(changes) }, agent) : agent;
}

/** For a form that edits a shown agent. Null when nothing of it was mapped. */
export function agentTextSnapshot(agent: unknown): AgentTextSnapshot | null {
  const stored = isObject(agent) && (agent as Shown)[STORED];
  return stored ? { shown: textOf(agent), stored: { ...stored } } : null;
}

/** A field that the owner left alone is saved as it was stored: agents find each other by their stored names. */
export function agentTextToSave<Value>(snapshot: AgentTextSnapshot | null, field: Field, value: Value) {
  const [shown, stored] = [snapshot?.shown?.[field], snapshot?.stored?.[field]];
  const isUntouched = typeof value === 'string' && typeof shown === 'string' && value.trim() === shown.trim();
  return isUntouched && typeof stored === 'string' ? stored : value;
}

/** A copy of a copy keeps the first stored text. */
function keepStored<Copy extends object>(copy: Copy, source: Shown): Copy {
  return Object.defineProperty(copy, STORED, { value: source[STORED] ?? textOf(source) });
}

const textOf = ({ name, role, description }: AgentText) => ({ name, role, description });

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
