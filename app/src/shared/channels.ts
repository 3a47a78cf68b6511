// Every message between a page and the main process, one row each. The pages' object `qv2` and the handlers of the
// main process are both typed from these rows.
import * as agents from './channels/agents.ts';
import * as chat from './channels/chat.ts';
import * as connections from './channels/connections.ts';
import * as localHands from './channels/local-hands.ts';
import * as panels from './channels/panels.ts';
import type { EventRow, RequestRow } from './channels/row.ts';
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
  ...localHands.requests,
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
  ...localHands.events,
  ...updates.events,
  ...screens.events,
  ...switching.events,
};

/** The tables hold rows and groups of rows. */
type Group = 'screen' | 'create' | 'switching';
type ValuesOf<Table> = Table extends unknown ? Table[keyof Table] : never;
type RowsOf<Table extends { [Name in Group]: object }> = ValuesOf<Omit<Table, Group> | Table[Group]>;
type ByChannel<Row extends { channel: string }> = { [Each in Row as Each['channel']]: Each };

type Requests = ByChannel<RowsOf<typeof requests>>;
type Events = ByChannel<RowsOf<typeof events>>;

export type RequestChannel = keyof Requests;
export type EventChannel = keyof Events;

/** What a handler receives, and what it must answer. */
export type SentTo<Channel extends RequestChannel> =
  Requests[Channel] extends RequestRow<string, infer _Args, infer Sent, infer _Answer> ? Sent : never;
export type AnswerOf<Channel extends RequestChannel> =
  Requests[Channel] extends RequestRow<string, infer _Args, infer _Sent, infer Answer> ? Answer : never;
export type EventValues<Channel extends EventChannel> =
  Events[Channel] extends EventRow<string, infer Values> ? Values : never;

type Member<Row> =
  Row extends RequestRow<string, infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : { readonly [Name in keyof Row]: Member<Row[Name]> };
type Subscription<Row> =
  Row extends EventRow<string, infer Values, infer Removable>
    ? (listener: (...values: Values) => void) => Removable extends true ? () => void : void
    : { readonly [Name in keyof Row]: Subscription<Row[Name]> };

/** The object that the app's own pages find as `qv2`. */
export type Qv2 = { readonly [Name in keyof typeof requests]: Member<(typeof requests)[Name]> } & {
  readonly [Name in keyof typeof events]: Subscription<(typeof events)[Name]>;
};
