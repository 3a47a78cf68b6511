/** Streams that are read for pages. Ids are unique within a page. A stream ends when its page is closed or reloaded. */
import type { EventChannel, EventValues } from '../shared/channels.ts';
import type { ShellPage } from '../shell/index.ts';
import { refusal } from './request-rules.ts';

interface Relay<Channel extends EventChannel> {
  /** Aborted when the page stops the stream, or is closed or reloaded. */
  signal: AbortSignal;
  /** Sends an event to the page, unless it was closed or reloaded. */
  tell(...values: EventValues<Channel>): void;
}

export function relayedStreams<Channel extends EventChannel>(channel: Channel) {
  const byPage = new WeakMap<ShellPage, Map<string, AbortController>>();

  return {
    /** Runs `read`. Throws if the page has another stream with this id. */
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
