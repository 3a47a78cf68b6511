// Creates the platform's record of a capture. If the answer to an earlier attempt was lost, uses the record that this
// attempt may have created, so that it doesn't stay empty.
import { messageOf } from '../../shared/error-mark.ts';
import { NO_ANSWER, type CaptureClient } from './client.ts';
import type { Fields } from './host.ts';
import type { CrawlSettings } from './settings.ts';
import type { Telling } from './telling.ts';

export function makeNewCapture(
  client: Pick<CaptureClient, 'createCapture' | 'listCaptures'>,
  { ask }: Pick<Telling, 'ask'>,
) {
  /**
   * The last request for a new capture that got no answer. If the platform has made the capture all the same, it is in
   * the platform's list, with this `asked_at` in its settings.
   */
  let unheard: { origin: string; asked_at: number } | undefined;

  async function madeBefore(asked_at: number): Promise<string | undefined> {
    const { captures } = await ask(client.listCaptures).catch((failure: unknown): Fields => {
      if (messageOf(failure) === NO_ANSWER) throw failure;
      return {}; // if the platform refuses to list the captures, a new one is created
    });
    const list = Array.isArray(captures) ? (captures as Fields[]) : [];
    const found = list.find(({ settings }) => (Object(settings) as Fields)['asked_at'] === asked_at);
    return found && String(found['id']);
  }

  return async function newCapture(origin: string, label: string, settings: CrawlSettings): Promise<string> {
    const earlier = unheard?.origin === origin && (await madeBefore(unheard.asked_at));
    if (earlier) {
      unheard = undefined;
      return earlier;
    }
    const asked_at = Date.now();
    unheard = { origin, asked_at };
    const { capture } = await ask((signal) =>
      client.createCapture(origin, label, { ...settings, asked_at }, signal),
    );
    if (!capture?.id) throw new Error('Invalid server response');
    unheard = undefined;
    return capture.id;
  };
}
