import type { Cancellable, Stop } from './types.ts';

/** Makes typed events for one object. */
export function makeEmitter<Events extends { [Name in keyof Events]: unknown[] }>() {
  const listeners: { [Name in keyof Events]?: Set<(...values: Events[Name]) => void> } = {};

  function emit<Name extends keyof Events>(name: Name, ...values: Events[Name]) {
    for (const listener of listeners[name] ?? []) listener(...values);
  }
  return {
    emit,
    on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Stop {
      const all = (listeners[name] ??= new Set());
      all.add(listener);
      return () => void all.delete(listener);
    },
    /** Fires an event that can be cancelled. Returns false if a listener has cancelled the event. */
    agreed(
      name: { [Name in keyof Events]: Events[Name] extends [Cancellable] ? Name : never }[keyof Events],
    ): boolean {
      let isCancelled = false;
      const event: Cancellable = { cancel: () => void (isCancelled = true) };
      emit(name, ...([event] as unknown as Events[typeof name]));
      return !isCancelled;
    },
  };
}
