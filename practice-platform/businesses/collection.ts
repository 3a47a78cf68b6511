// Routes that read a list and add, change and remove its entries. Most panels of the app's main window show such a
// list, one for each business.
import { randomUUID } from 'node:crypto';
import { Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Business, Businesses } from './businesses.ts';

/** State that each business has separately, created on first use. */
export function perBusiness<State>({ openBusiness }: Businesses, atStart: (business: Business) => State) {
  const states = new Map<Business, State>();
  return (call: Call): State => {
    const business = openBusiness(call);
    const state = states.get(business) ?? atStart(business);
    states.set(business, state);
    return state;
  };
}

interface Kind<Entry> {
  /** The name of an entry in the texts of refusals, such as "Goal". */
  what: string;
  /** The field of an answer that contains the list. */
  listed: string;
  /** The entries at the start, for the first two agents of a business. A business with fewer agents starts empty. */
  atStart(first: Staff, second: Staff, business: Business): Entry[];
  /** Entries that other areas of the practice platform have added since the last call. */
  arrived?(business: Business): Entry[];
  /** Completes the data sent for a new entry. */
  fresh?(sent: Entry): Entry;
}

export interface Staff {
  agent_id: string;
  agent_name: string;
}

/** Makes the routes for a list. Routes with `{agent}` see only that agent's entries; `{id}` names one entry. */
export function collection<Entry extends { id: string }>(businesses: Businesses, kind: Kind<Entry>) {
  const keptOf = perBusiness(businesses, (business) => {
    const [first, second] = business.agents.map(staff);
    return first && second ? kind.atStart(first, second, business) : [];
  });
  function entriesOf(call: Call) {
    const entries = keptOf(call);
    if (kind.arrived) entries.push(...kind.arrived(businesses.openBusiness(call)));
    return entries;
  }

  function all(call: Call) {
    const agent = call.ids.agent === undefined ? undefined : businesses.agentOf(call);
    return entriesOf(call).filter((entry) => !agent || Reflect.get(entry, 'agent_id') === agent.id);
  }

  function one(call: Call) {
    const entry = all(call).find(({ id }) => id === call.ids.id);
    if (!entry) throw new Refusal(404, `${kind.what} not found`);
    return entry;
  }

  function add(call: Call) {
    const owner = call.ids.agent === undefined ? {} : staff(businesses.agentOf(call));
    const sent = { ...call.body, ...owner, id: randomUUID() } as Partial<Entry> as Entry;
    const entry = kind.fresh?.(sent) ?? sent;
    entriesOf(call).push(entry);
    return entry;
  }

  function change(call: Call, changes: object = call.body) {
    const entry = one(call);
    return { body: Object.assign(entry, changes, { id: entry.id }) };
  }

  function remove(call: Call) {
    const entries = entriesOf(call);
    entries.splice(entries.indexOf(one(call)), 1);
    return { body: { ok: true } };
  }

  const routes = (path: string): Routes => ({
    [`GET ${path}`]: (call) => {
      const status = call.query.get('status');
      return {
        body: {
          [kind.listed]: all(call).filter((entry) => !status || Reflect.get(entry, 'status') === status),
        },
      };
    },
    [`POST ${path}`]: (call) => ({ body: add(call) }),
    [`GET ${path}/{id}`]: (call) => ({ body: one(call) }),
    [`PUT ${path}/{id}`]: (call) => change(call),
    [`PATCH ${path}/{id}`]: (call) => change(call),
    [`DELETE ${path}/{id}`]: remove,
  });

  return { all, one, change, remove, routes };
}

export const staff = ({ id, name }: { id: string; name: string }): Staff => ({
  agent_id: id,
  agent_name: name,
});

/** The list of ids that a call sends in the field `name`. */
export function sentIds({ body }: Call, name: string): string[] {
  const ids = body[name];
  if (!Array.isArray(ids)) throw new Refusal(422, `${name} has to be a list`);
  return ids.map(String);
}
