// Every message between a page and the main process, one row each. The pages' object `qv2` and the handlers of the
// main process are both typed from these rows.
import type { OwnPage } from './own-origin.ts';
import type { Business, BusinessList, SessionState } from './records.ts';

/** Who may ask, and what anybody else gets instead. */
export interface AskedBy {
  page: OwnPage;
  refusal: { answer: unknown } | { failure: string };
}

export interface RequestRow<
  Channel extends string = string,
  Args extends unknown[] = never,
  Sent extends unknown[] = never,
  Answer = unknown,
> {
  readonly channel: Channel;
  /** Missing: each of the app's own pages may ask. */
  readonly askedBy?: AskedBy;
  /** What crosses, where it isn't the arguments as given. */
  readonly send?: (...args: Args) => Sent;
  /** Only for the types. */
  readonly answer?: Answer;
}

/** `asks<[id: string], Business>().on('business:get')`: arguments, answer, channel. */
export function asks<Args extends unknown[] = [], Answer = unknown>() {
  return {
    on<const Channel extends string, Sent extends unknown[] = Args>(
      channel: Channel,
      options: { askedBy?: AskedBy; send?: (...args: Args) => Sent } = {},
    ): RequestRow<Channel, Args, Sent, Answer> {
      return { channel, ...options };
    },
  };
}

export interface EventRow<Channel extends string = string, Values extends unknown[] = never> {
  readonly channel: Channel;
  /** The one event whose member returns its remover. */
  readonly removable?: boolean;
  /** Only for the types. */
  readonly values?: Values;
}

/** `tells<[state: State]>().on('state:changed')`: what the listener receives, channel. */
export function tells<Values extends unknown[] = []>() {
  return {
    on<const Channel extends string>(
      channel: Channel,
      options: { removable?: boolean } = {},
    ): EventRow<Channel, Values> {
      return { channel, ...options };
    },
  };
}

export const requests = {
  businessList: asks<[], BusinessList>().on('business:list'),
  businessSelect: asks<[id: string], { id: string }>().on('business:select'),
  businessSave: asks<[name: string, id?: string], Business>().on('business:save'),
  sessionState: asks<[], SessionState>().on('session:state'),
  startConnect: asks<
    [options?: { signup?: unknown }],
    { user_code: string; verification_uri: string; expires_in: number }
  >().on('connect:start', {
    send: (options) => [{ signup: Boolean(options?.signup) }],
  }),
  switching: {
    status: asks().on('switching:status', {
      askedBy: { page: 'main-window', refusal: { failure: 'untrusted_switching_sender' } },
    }),
  },
};

export const events = {
  onSessionEnded: tells<[ended: { device_revoked: boolean; logged_out: boolean }]>().on('session:ended'),
  onOpenAgent: tells<[agentId: string]>().on('open-agent'),
  switching: {
    onShow: tells().on('switching:show'),
  },
};

type Rows<Table> = {
  [Name in keyof Table]: Table[Name] extends { channel: string }
    ? Table[Name]
    : Rows<Table[Name]>[keyof Table[Name]];
};
type RequestRows = Rows<typeof requests>[keyof typeof requests];
type EventRows = Rows<typeof events>[keyof typeof events];

export type RequestChannel = RequestRows['channel'];
export type EventChannel = EventRows['channel'];

type RowOf<Channel> = Extract<RequestRows, { channel: Channel }>;
type EventRowOf<Channel> = Extract<EventRows, { channel: Channel }>;

/** What a handler receives, and what it must answer. */
export type SentTo<Channel extends RequestChannel> =
  RowOf<Channel> extends RequestRow<string, infer _Args, infer Sent, infer _Answer> ? Sent : never;
export type AnswerOf<Channel extends RequestChannel> =
  RowOf<Channel> extends RequestRow<string, infer _Args, infer _Sent, infer Answer> ? Answer : never;
export type EventValues<Channel extends EventChannel> =
  EventRowOf<Channel> extends EventRow<string, infer Values> ? Values : never;

type Member<Row> =
  Row extends RequestRow<string, infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : { readonly [Name in keyof Row]: Member<Row[Name]> };
type Subscription<Row> =
  Row extends EventRow<string, infer Values>
    ? (listener: (...values: Values) => void) => Row extends { removable: true } ? () => void : void
    : { readonly [Name in keyof Row]: Subscription<Row[Name]> };

/** The object that the app's own pages find as `qv2`. */
export type Qv2 = { readonly [Name in keyof typeof requests]: Member<(typeof requests)[Name]> } & {
  readonly [Name in keyof typeof events]: Subscription<(typeof events)[Name]>;
};
