/** What the lists of the panels held when they were read last: an entry that has come since is one that was made. */
import { asFields, asRecords, textOrJson } from '../foundation/outside-values.ts';
import { businessOfWork } from '../platform/business-scope.ts';
import { api } from '../platform/client.ts';

const MOST_LISTS = 50;
/** By place and business, the latest last. */
const held = new Map<string, Set<unknown>>();

const keyOf = (path: string) => `${businessOfWork()} ${path.split('?', 1)[0]}`;
const entriesIn = (answer: unknown) => asRecords(Object.values(asFields(answer)).find(Array.isArray));

export function noteListed(path: string, answer: unknown) {
  const key = keyOf(path);
  held.delete(key);
  held.set(key, new Set(entriesIn(answer).map(({ id }) => id)));
  const [oldest = ''] = held.keys();
  if (held.size > MOST_LISTS) held.delete(oldest);
}

/** To be made before `sent` leaves: finds the entry that was made of it. Fails when the list had never been read. */
export function finderOf(path: string, sent: unknown) {
  const known = held.get(keyOf(path));
  const titleOf = (entry: unknown) => textOrJson(asFields(entry).title ?? asFields(entry).name).trim();
  return async (): Promise<object | undefined> => {
    if (!known) throw new Error('the list was never read');
    const alike = entriesIn(await api('GET', path)).filter((one) => titleOf(one) === titleOf(sent));
    const made = alike.find(({ id }) => !known.has(id));
    // a secret's value is replaced under its name
    if (!made && alike.length) throw new Error('it may have changed an earlier one');
    return made;
  };
}
