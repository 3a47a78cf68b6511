/** The streams that are being read for pages. An id is its page's own, and no stream outlives the document that asked. */
import type { EventChannel, EventValues } from '../shared/channels.ts';
import type { ShellPage } from '../shell/index.ts';
import { refusal } from './door-rules.ts';

export interface Relay<Channel extends EventChannel> {
  /** Aborted when the page stops the stream, goes, or is loaded anew. */
  signal: AbortSignal;
  /** Reaches the document that asked, or nobody. */
  tell(...values: EventValues<Channel>): void;
}

export function relayedStreams<Channel extends EventChannel>(channel: Channel) {
  const byPage = new WeakMap<ShellPage, Map<string, AbortController>>();

  return {
    /** Holds the id for as long as `read` takes. Throws at once when it is taken: two streams could not be told apart. */
    run<Outcome>(page: ShellPage, id: string, read: (relay: Relay<Channel>) => Promise<Outcome>) {
      const streams = byPage.get(page) ?? new Map<string, AbortController>();
      if (streams.has(id)) throw refusal('stream id in use', 400);
      const stop = new AbortController();
      byPage.set(page, streams.set(id, stop));

      let isHeard = true;
      const watches = (['loading', 'gone', 'closed'] as const).map((event) =>
        page.on(event, () => {
          isHeard = false;
          byPage.delete(page);
          stop.abort();
        }),
      );
      const tell = (...values: EventValues<Channel>) => void (isHeard && page.send(channel, ...values));
      return read({ signal: stop.signal, tell }).finally(() => {
        for (const unwatch of watches) unwatch();
        if (streams.get(id) === stop) streams.delete(id);
      });
    },

    stop(page: ShellPage, id: string) {
      const streams = byPage.get(page);
      streams?.get(id)?.abort();
      streams?.delete(id);
    },
  };
}
