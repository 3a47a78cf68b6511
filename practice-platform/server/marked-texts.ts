// Adds a mark to all texts of an answer, to find places in the app that still show the texts of an earlier answer.
import type { Reply } from './routes.ts';

/** Adds the mark to every text that people read. Ids, dates, addresses and markup stay unchanged. */
export function withMarkedTexts(reply: Reply, mark: string): Reply {
  const { body } = reply;
  return !body || typeof body !== 'object' || body instanceof Uint8Array
    ? reply
    : { ...reply, body: reworded(body, mark) };
}

const isWritten = (text: string) => /\s/.test(text) && !/^(?:https?:|\/|data:)|^\d|[<{]/.test(text);

function reworded(value: unknown, mark: string): unknown {
  if (typeof value === 'string') return isWritten(value) ? `${value} ${mark}` : value;
  if (Array.isArray(value)) return value.map((one) => reworded(one, mark));
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, reworded(one, mark)]));
}
