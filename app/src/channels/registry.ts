// The common code of all request channels: checks the sender, sets the business, and marks errors with status and code.
import { setMaxListeners } from 'node:events';
import { withCaller } from '../platform/caller.ts';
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

/** Registers a channel's handler. Everything that the handler starts runs in the business of the call. */
export function answer<Channel extends RequestChannel>(
  channel: Channel,
  handler: (...values: SentTo<Channel>) => Answer<Channel>,
) {
  answerFrom(channel, (_sender, ...values) => handler(...values));
}

/** Registers a handler that needs the sender. Otherwise like `answer`. */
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
      // the page must name the business it shows, since the owner may have opened another one after the page was drawn
      if (ofBusiness && !sender.business) throw new Error('business_missing');
      const work = () => handler(sender, ...(values as SentTo<Channel>));
      const inBusiness = () => withBusiness(ofBusiness ? sender.business : '', work);
      return await withCaller(goneWith(sender.page), inBusiness, sender.visit);
    } catch (failure) {
      const crossing = marked(failure);
      if (bringsRefusal(channel) && failure instanceof PlatformError)
        crossing.refusal = { status: failure.status, data: failure.data };
      throw crossing;
    }
  });
}

const documents = new WeakMap<ShellPage, AbortController>();

/** A signal that fires when the page is closed or reloaded. */
function goneWith(page: ShellPage): AbortSignal {
  const known = documents.get(page);
  if (known) return known.signal;
  const own = new AbortController();
  // Node would warn about many listeners, but each running call needs one
  setMaxListeners(0, own.signal);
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

/** Whether the page gets the platform's whole error answer, as the "create" screens need it. */
const bringsRefusal = (channel: RequestChannel) => channel.startsWith('create:');

/** Channels that pages can call but that have no handler. */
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
