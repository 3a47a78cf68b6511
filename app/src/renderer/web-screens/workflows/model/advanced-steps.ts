// The advanced steps, which do more than send and wait, with their default settings.

const DEFAULTS = {
  wait_until: { at: '', offset_minutes: 0 },
  /** `weekdays` are the days on which the business is open. 0 is Monday. */
  business_hours: { timezone: 'Asia/Jerusalem', start: '09:00', end: '17:00', weekdays: [0, 1, 2, 3, 4] },
  score: { field: 'lead_score', amount: 10 },
  membership: { list_id: '', operation: 'add' },
  goal: { name: '', exit: true },
  capture: { field: '', path: 'text' },
  entry_guard: { cooldown_hours: 24 },
  notify: { channel: 'email', destination: 'owner', subject: '', body: '' },
  agent_handoff: { agent_id: '' },
};

type AdvancedType = keyof typeof DEFAULTS;

/** The kinds of advanced steps, in the order in which they are offered. */
export const ADVANCED_TYPES = Object.keys(DEFAULTS) as AdvancedType[];

export const isAdvancedType = (type: string): type is AdvancedType => Object.hasOwn(DEFAULTS, type);

/** The default settings of a step, as a new copy that may be changed. */
export const advancedStepDefaults = (type: string): Record<string, unknown> =>
  isAdvancedType(type) ? structuredClone(DEFAULTS[type]) : {};
