// The one sender of everything the followers tell: the main window hears it, and so does what raises notices for it.
import { news, windowMessages } from '../foundation/event-hub.ts';
import type { EventValues } from '../shared/channels.ts';

type RunChannel = 'run:event' | 'run:phase' | 'run:continued' | 'run:settled';
export type RunMessage = { [Channel in RunChannel]: [channel: Channel, ...EventValues<Channel>] }[RunChannel];

/** Listeners are called in the business of the follow. */
export const runNews = news<RunMessage>();

export function sendRunNews(...message: RunMessage) {
  const [channel, payload] = message;
  windowMessages.tell(channel, [payload]);
  runNews.tell(...message);
}
