// How one message is written down. The tables beside this file hold nothing but such rows.
import type { OwnPage } from '../own-origin.ts';

/** Who may ask, and what anybody else gets instead. */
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
  /** Missing: each of the app's own pages may ask. */
  readonly askedBy?: AskedBy;
  /** What crosses, where it isn't the arguments as given. */
  readonly send?: (...args: Args) => Sent;
  /** Only for the types. */
  readonly answer?: Answer;
}

/** One that runs for a business. Pages have it only on the calls of that business. */
export interface OfBusiness {
  readonly ofBusiness: true;
}

/**
 * `asks<[id: string], Business>().on('business:get')`: arguments, answer, channel. That is a question about the whole
 * account or this computer; `inBusiness` in place of `on` makes it one about a business.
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
  /** Only for the types. */
  readonly values?: Values;
}

/** `tells<[state: State]>().on('state:changed')`: what the listener receives, channel. */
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

/** An answer that an older platform, which lacks the route, gives too: empty and marked. */
export type OrUnsupported<Answer> = Answer & { unsupported?: true };

/** What an event carries that only says "now". */
export type Nothing = Record<string, never>;
