// Events by which a module informs other modules, which it may not import.
import type { EventChannel, EventValues } from '../shared/channels.ts';

export function news<Values extends unknown[] = []>() {
  const listeners = new Set<(...values: Values) => void>();
  return {
    tell(...values: Values) {
      for (const listener of listeners) listener(...values);
    },
    listen(listener: (...values: Values) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Something that the platform knows about this computer has changed, so the device is registered again. */
export const deviceChanged = news();

/** The permissions of agents on this computer have changed. The platform and the main window are told. */
export const policyChanged = news();

/** The owner has decided an approval (`id`) or answered a question (the two other ids). */
export const ownerSettled =
  news<[what: { id: string } | { conversationId: string; missionRequestId: string }]>();

/** The owner has opened another business. */
export const businessChanged = news<[id: string]>();

/** Messages for the main window's page, which `deliverWindowMessages` sends. */
export const windowMessages = news<[channel: EventChannel, values: unknown[]]>();

export function tellWindow<Channel extends EventChannel>(channel: Channel, ...values: EventValues<Channel>) {
  windowMessages.tell(channel, values);
}
