// Readers that tolerate faulty data: anything of an unexpected type counts as empty, so that the overview still works.

export type Fields = Record<string, unknown>;

export const fields = (value: unknown) => (typeof value === 'object' && value ? value : {}) as Fields;

export const list = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fields) : []);

export const text = (value: unknown, most?: number) =>
  typeof value === 'string' ? value.trim().slice(0, most) : '';

export const idOf = (value: unknown) => (typeof value === 'number' ? String(value) : text(value));

export const count = (value: unknown) => (Number.isFinite(Number(value)) ? Math.max(0, Number(value)) : 0);

/** Whether an answer has arrived and contains a list of agents. */
export const hasAgents = (answer: unknown) => Array.isArray(fields(answer).agents);
