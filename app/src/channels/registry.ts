// The frame of every request channel: who may ask, for which business, and the mark that carries a failure's status and
// code to the page.
import { setMaxListeners } from 'node:events';
import { withAsker } from '../platform/asker.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { PlatformError } from '../platform/client.ts';
import {
  requests,
  type AnswerOf,
  type AskedBy,
  type RequestChannel,
  type SentTo,
} from '../shared/channels.ts';
import { marked } from '../shared/error-mark.ts';
import { shell, type Sender, type ShellPage } from '../shell/index.ts';
import { ownPageAt } from '../windows/own-pages.ts';

type Answer<Channel extends RequestChannel> = AnswerOf<Channel> | Promise<AnswerOf<Channel>>;

const answered = new Set<string>();

/** Serves a channel. Everything the handler starts keeps the business of its call. */
export function answer<Channel extends RequestChannel>(
  channel: Channel,
  handler: (...values: SentTo<Channel>) => Answer<Channel>,
) {
  answerFrom(channel, (_sender, ...values) => handler(...values));
}

/** For handlers to which it matters who asks. */
export function answerFrom<Channel extends RequestChannel>(
  channel: Channel,
  handler: (sender: Sender, ...values: SentTo<Channel>) => Answer<Channel>,
) {
  const { askedBy, ofBusiness } = rules.get(channel) ?? {};
  answered.add(channel);
  shell.channels.answer(channel, async (sender, ...values) => {
    try {
      const page = sender.isMainFrame ? ownPageAt(sender.address) : undefined;
      if (!page) throw new Error('untrusted_sender');
      if (askedBy && askedBy.page !== page) return refuse(askedBy.refusal);
      // never the one that is open: the owner may have opened another one since the page began what it asks for
      if (ofBusiness && !sender.business) throw new Error('business_missing');
      const work = () => handler(sender, ...(values as SentTo<Channel>));
      const inBusiness = () => withBusiness(ofBusiness ? sender.business : '', work);
      return await withAsker(goneWith(sender.page), inBusiness, sender.visit);
    } catch (failure) {
      const crossing = marked(failure);
      if (bringsRefusal(channel) && failure instanceof PlatformError)
        crossing.refusal = { status: failure.status, data: failure.data };
      throw crossing;
    }
  });
}

const documents = new WeakMap<ShellPage, AbortController>();

/** Fires once another document stands there, or none. */
function goneWith(page: ShellPage): AbortSignal {
  const known = documents.get(page);
  if (known) return known.signal;
  const own = new AbortController();
  setMaxListeners(0, own.signal); // everything that the page has under way listens
  documents.set(page, own);
  const stops = (['loading', 'gone'] as const).map((event) =>
    page.on(event, () => {
      stops.forEach((stop) => stop());
      documents.delete(page);
      own.abort();
    }),
  );
  return own.signal;
}

/** The making screens decide by the whole answer, such as the record in a refusal's `detail`. */
const bringsRefusal = (channel: RequestChannel) => channel.startsWith('create:');

/** The channels that pages know and nobody serves. */
export function unansweredChannels(): string[] {
  return [...rules.keys()].filter((channel) => !answered.has(channel));
}

function refuse(refusal: AskedBy['refusal']): unknown {
  if ('failure' in refusal) throw new Error(refusal.failure);
  return refusal.answer;
}

type Row = { channel: string; askedBy?: AskedBy; ofBusiness?: true };

const rules = new Map(
  Object.values(requests)
    .flatMap((entry): Row[] => ('channel' in entry ? [entry as Row] : Object.values(entry)))
    .map((row) => [row.channel, row]),
);
