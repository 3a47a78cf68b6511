// The types of a row in the tables of `channels/`, and the functions that make rows.
import type { OwnPage } from '../own-origin.ts';

/** The only page that may send a request, and the answer or failure that other pages get. */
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
  /** If missing, all of the app's own pages may send the request. */
  readonly askedBy?: AskedBy;
  /** Changes the page's arguments before they are sent. */
  readonly send?: (...args: Args) => Sent;
  /** Never set. The field only carries the type of the answer. */
  readonly answer?: Answer;
}

/** A request that belongs to a business. Pages find it in `BusinessCalls`, not in `qv2`. */
export interface OfBusiness {
  readonly ofBusiness: true;
}

/**
 * Makes the row of a request from its arguments, its answer and its channel: `asks<[id: string],
 * Business>().on('business:get')`. `on` is for requests about the whole account or this computer, `inBusiness` for
 * those about one business.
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
  /** Whether subscribing returns a function that removes the listener again. */
  readonly removable?: Removable;
  /** Never set. The field only carries the type of the event's values. */
  readonly values?: Values;
}

/** Makes the row of an event for the tables of `channels/`: `tells<[state: State]>().on('state:changed')`. */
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

/** The answer of a route that an older platform may lack. If the route is missing, only `unsupported` is set. */
export type OrUnsupported<Answer> = Answer & { unsupported?: true };

/** The value of an event that has no details. */
export type Nothing = Record<string, never>;
