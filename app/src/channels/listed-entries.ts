/** Remembers the entries of lists, to find out after a lost answer whether a new entry was made. */
import { asFields, asRecords, textOrJson } from '../foundation/outside-values.ts';
import { businessOfWork } from '../platform/business-scope.ts';
import { api } from '../platform/client.ts';

const MOST_LISTS = 50;
/** Maps each list's business and path to the ids of its entries. The list that was read last comes last. */
const listed = new Map<string, Set<unknown>>();

const keyOf = (path: string) => `${businessOfWork()} ${path.split('?', 1)[0]}`;
const entriesIn = (answer: unknown) => asRecords(Object.values(asFields(answer)).find(Array.isArray));

export function noteListed(path: string, answer: unknown) {
  const key = keyOf(path);
  listed.delete(key);
  listed.set(key, new Set(entriesIn(answer).map(({ id }) => id)));
  const [oldest = ''] = listed.keys();
  if (listed.size > MOST_LISTS) listed.delete(oldest);
}

/** Returns a function that finds the new entry if no answer comes. Call this before `sent` is sent. */
export function finderOf(path: string, sent: unknown) {
  const known = listed.get(keyOf(path));
  const titleOf = (entry: unknown) => textOrJson(asFields(entry).title ?? asFields(entry).name).trim();
  return async (): Promise<object | undefined> => {
    if (!known) throw new Error('the list was never read');
    const alike = entriesIn(await api('GET', path)).filter((one) => titleOf(one) === titleOf(sent));
    const made = alike.find(({ id }) => !known.has(id));
    // the request may have changed an existing entry: a new secret, for example, replaces one of the same name
    if (!made && alike.length) throw new Error('it may have changed an earlier one');
    return made;
  };
}
