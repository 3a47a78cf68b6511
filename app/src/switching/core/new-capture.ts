// Creates the platform's record of a capture. If an earlier attempt got no answer, but has created a record all the
// same, uses that record, which would otherwise stay empty.
import { messageOf } from '../../shared/error-mark.ts';
import { NO_ANSWER, type CaptureClient } from './client.ts';
import type { CaptureHost, Fields } from './host.ts';
import type { CrawlSettings } from './settings.ts';
import type { Telling } from './telling.ts';

const KEY = 'unheard_capture';

/**
 * The last request for a new capture that got no answer. If the platform has made the capture all the same, it is in
 * the platform's list, with this `asked_at` in its settings.
 */
interface Unheard {
  origin: string;
  asked_at: number;
}

export function makeNewCapture(
  client: Pick<CaptureClient, 'createCapture' | 'listCaptures'>,
  { ask }: Pick<Telling, 'ask'>,
  { local }: CaptureHost['storage'],
) {
  const forget = () => local.remove([KEY]).catch(() => {});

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
    const unheard = (await local.get([KEY]))[KEY] as Unheard | undefined;
    const earlier = unheard?.origin === origin && (await madeBefore(unheard.asked_at));
    if (earlier) {
      await forget();
      return earlier;
    }
    const asked_at = Date.now();
    // stored on disk, since the owner may close the captured application, and with it this crawler, before trying again
    await local.set({ [KEY]: { origin, asked_at } satisfies Unheard }).catch(() => {});
    const { capture } = await ask((signal) =>
      client.createCapture(origin, label, { ...settings, asked_at }, signal),
    );
    if (!capture?.id) throw new Error('Invalid server response');
    await forget();
    return capture.id;
  };
}
