// Lists every message between a page and the main process, one row each. The rows give the types of `qv2`, the object
// by which pages send and receive these messages, and of the handlers in the main process.
//
// How a request travels: a page calls `qv2.name(…)`. For a request about one business, it calls `name(…)` on that
// business's `BusinessCalls` instead. The row here names the call's channel. `channels/registry.ts` checks the sender
// and sets the business. A short handler in `channels/` calls the module that does the work, which sends requests by
// the platform client. `askedBy` limits a row to one page.
// For each row, add an example call to `tests/support/plausible-calls.ts`.
import * as agents from './channels/agents.ts';
import * as chat from './channels/chat.ts';
import * as connections from './channels/connections.ts';
import * as localActions from './channels/local-actions.ts';
import * as panels from './channels/panels.ts';
import type { EventRow, OfBusiness, RequestRow } from './channels/row.ts';
import * as screens from './channels/screens.ts';
import * as session from './channels/session.ts';
import * as settings from './channels/settings.ts';
import * as switching from './channels/switching.ts';
import * as updates from './channels/updates.ts';
import * as views from './channels/views.ts';

export type { AskedBy } from './channels/row.ts';

export const requests = {
  ...session.requests,
  ...agents.requests,
  ...chat.requests,
  ...panels.requests,
  ...connections.requests,
  ...views.requests,
  ...settings.requests,
  ...localActions.requests,
  ...updates.requests,
  ...screens.requests,
  ...switching.requests,
};

export const events = {
  ...session.events,
  ...agents.events,
  ...chat.events,
  ...connections.events,
  ...views.events,
  ...localActions.events,
  ...updates.events,
  ...screens.events,
  ...switching.events,
};

/** The members of `requests` that contain further rows. */
type Group = 'screen' | 'create' | 'switching';
type ValuesOf<Table> = Table extends unknown ? Table[keyof Table] : never;
type RowsOf<Table extends { [Name in Group]: object }> = ValuesOf<Omit<Table, Group> | Table[Group]>;
type ByChannel<Row extends { channel: string }> = { [Each in Row as Each['channel']]: Each };

type Requests = ByChannel<RowsOf<typeof requests>>;
type Events = ByChannel<RowsOf<typeof events>>;

export type RequestChannel = keyof Requests;
export type EventChannel = keyof Events;

/** The arguments that a channel's handler receives. */
export type SentTo<Channel extends RequestChannel> =
  Requests[Channel] extends RequestRow<string, infer _Args, infer Sent, infer _Answer> ? Sent : never;
export type AnswerOf<Channel extends RequestChannel> =
  Requests[Channel] extends RequestRow<string, infer _Args, infer _Sent, infer Answer> ? Answer : never;
export type EventValues<Channel extends EventChannel> =
  Events[Channel] extends EventRow<string, infer Values> ? Values : never;

type Member<Row> =
  Row extends RequestRow<string, infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : never;
type Subscription<Row> =
  Row extends EventRow<string, infer Values, infer Removable>
    ? (listener: (...values: Values) => void) => Removable extends true ? () => void : void
    : { readonly [Name in keyof Row]: Subscription<Row[Name]> };

/** A type that rows have and nested tables don't. */
type IsRow = { readonly channel: string };
type AccountCalls<Rows> = {
  readonly [Name in keyof Rows as Rows[Name] extends OfBusiness ? never : Name]: Rows[Name] extends IsRow
    ? Member<Rows[Name]>
    : AccountCalls<Rows[Name]>;
};
type CallsOfBusiness<Rows> = {
  readonly [
    Name in keyof Rows as Rows[Name] extends IsRow ? (Rows[Name] extends OfBusiness ? Name : never) : Name
  ]: Rows[Name] extends IsRow ? Member<Rows[Name]> : CallsOfBusiness<Rows[Name]>;
};

/** The object `qv2` of the app's own pages: all events, and the calls about the whole account or this computer. */
export type Qv2 = AccountCalls<typeof requests> & {
  readonly [Name in keyof typeof events]: Subscription<(typeof events)[Name]>;
};

/** The calls for one business. Each object of this type always calls for the same business. */
export interface BusinessCalls extends CallsOfBusiness<typeof requests> {}

/**
 * The object that the bridge gives to a page. Our code calls `qv2In` (`renderer/shared/qv2.ts`) instead of `inBusiness`:
 * it makes only one object for each business.
 */
export type PublishedQv2 = Qv2 & { inBusiness(id: string, visit?: string): BusinessCalls };
