// The form of a row in the channel tables beside this file.
import type { OwnPage } from '../own-origin.ts';

/** The only page that may call, and what other pages get instead. */
export interface AskedBy<Answer = unknown> {
  page: OwnPage;
  refusal: { answer: Answer } | { failure: string };
}

export interface RequestRow<
  Channel extends string = string,
  Args extends unknown[] = never,
  Sent extends unknown[] = never,
  Answer = unknown,
> {
  readonly channel: Channel;
  /** When missing, all of the app's own pages may call. */
  readonly askedBy?: AskedBy;
  /** Changes the arguments before they are sent. */
  readonly send?: (...args: Args) => Sent;
  /** Only carries the type; never set. */
  readonly answer?: Answer;
}

/** A request that belongs to a business. Pages find it in `BusinessCalls`, not in `qv2`. */
export interface OfBusiness {
  readonly ofBusiness: true;
}

/**
 * `asks<[id: string], Business>().on('business:get')`: arguments, answer, channel. Use `on` for requests about the
 * whole account or this computer, `inBusiness` for those about one business.
 */
export function asks<Args extends unknown[] = [], Answer = unknown>() {
  type Options<Sent> = { askedBy?: AskedBy<Answer>; send?: (...args: Args) => Sent };
  return {
    on<const Channel extends string, Sent extends unknown[] | [] = Args>(
      channel: Channel,
      options: Options<Sent> = {},
    ): RequestRow<Channel, Args, Sent, Answer> {
      return { channel, ...options };
    },
    inBusiness<const Channel extends string, Sent extends unknown[] | [] = Args>(
      channel: Channel,
      options: Options<Sent> = {},
    ): RequestRow<Channel, Args, Sent, Answer> & OfBusiness {
      return { channel, ...options, ofBusiness: true };
    },
  };
}

export interface EventRow<
  Channel extends string = string,
  Values extends unknown[] = never,
  Removable extends boolean = boolean,
> {
  readonly channel: Channel;
  /** Whether the member returns a function that removes the listener again. */
  readonly removable?: Removable;
  /** Only carries the type; never set. */
  readonly values?: Values;
}

/** `tells<[state: State]>().on('state:changed')`: the listener's arguments, channel. */
export function tells<Values extends unknown[] = []>() {
  return {
    on<const Channel extends string, const Removable extends boolean = false>(
      channel: Channel,
      options: { removable?: Removable } = {},
    ): EventRow<Channel, Values, Removable> {
      return { channel, ...options };
    },
  };
}

/** An older platform may lack the route. Then the answer is empty but for `unsupported`. */
export type OrUnsupported<Answer> = Answer & { unsupported?: true };

/** The value of an event that has no details. */
export type Nothing = Record<string, never>;
