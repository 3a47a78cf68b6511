// How a room tells the rooms above it that something happened, without knowing them.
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

/** What the platform knows of this computer changed: the device is announced again. */
export const deviceChanged = news();

/** What agents may do here changed: the platform and the main window are told. */
export const policyChanged = news();

/** The owner has settled something that waited on the platform. A question is known by where its answer went. */
export const ownerSettled =
  news<[what: { id: string } | { conversationId: string; missionRequestId: string }]>();

/** The owner has opened another business. */
export const businessChanged = news<[id: string]>();

/** Every message for the main window's page; the window's own module delivers them. */
export const windowMessages = news<[channel: EventChannel, values: unknown[]]>();

export function tellWindow<Channel extends EventChannel>(channel: Channel, ...values: EventValues<Channel>) {
  windowMessages.tell(channel, values);
}
