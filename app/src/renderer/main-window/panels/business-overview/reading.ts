// Bad or old data never stops the overview: what isn't of the expected kind counts as empty.

export type Fields = Record<string, unknown>;

export const fields = (value: unknown) => (typeof value === 'object' && value ? value : {}) as Fields;

export const list = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fields) : []);

export const text = (value: unknown, most?: number) =>
  typeof value === 'string' ? value.trim().slice(0, most) : '';

export const idOf = (value: unknown) => (typeof value === 'number' ? String(value) : text(value));

export const count = (value: unknown) => (Number.isFinite(Number(value)) ? Math.max(0, Number(value)) : 0);

/** Whether one of the two answers came and is usable. */
export const hasAgents = (answer: unknown) => Array.isArray(fields(answer).agents);
