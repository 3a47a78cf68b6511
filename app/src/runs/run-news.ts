// Sends the events of followed runs to the main window, and to other modules, such as the one that shows desktop
// notifications.
import { news, windowMessages } from '../foundation/event-hub.ts';
import type { EventValues } from '../shared/channels.ts';

type RunChannel = 'run:event' | 'run:phase' | 'run:continued' | 'run:settled';
export type RunMessage = { [Channel in RunChannel]: [channel: Channel, ...EventValues<Channel>] }[RunChannel];

/** While a listener runs, `businessOfWork` returns the run's business, and requests are made for that business. */
export const runNews = news<RunMessage>();

export function sendRunNews(...message: RunMessage) {
  const [channel, payload] = message;
  windowMessages.tell(channel, [payload]);
  runNews.tell(...message);
}
