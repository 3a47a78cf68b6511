// Helpers for D-Bus: connects, calls methods, listens to signals and offers objects.
import type { EventEmitter } from 'node:events';
import * as dbus from '@jellybrick/dbus-next';

export type Bus = dbus.MessageBus;
export const { Variant } = dbus;
export type Value<Kind = unknown> = dbus.Variant<Kind>;

/** Connects to a bus; null if there is no such bus. */
export function connectBus(which: 'session' | 'system' | { address: string }): Promise<Bus | null> {
  if (which === 'session' && !process.env.DBUS_SESSION_BUS_ADDRESS) return Promise.resolve(null);
  const bus =
    which === 'system'
      ? dbus.systemBus()
      : dbus.sessionBus(which === 'session' ? {} : { busAddress: which.address });
  return new Promise((resolve) => {
    bus.once('connect', () => resolve(bus));
    // this listener stays: without a listener, a lost connection to the bus would end the process
    (bus as EventEmitter).on('error', () => resolve(null));
  });
}

/** The service that offers an object, the object's path, and its interface. */
export type Place = readonly [destination: string, path: string, face: string];

export const busItself: Place = ['org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus'];

/** Calls a method and resolves with its results. */
export async function callBus(
  bus: Bus,
  [destination, path, face]: Place,
  member: string,
  signature = '',
  ...body: unknown[]
): Promise<unknown[]> {
  const answer = await bus.call(
    new dbus.Message({ destination, path, interface: face, member, signature, body }),
  );
  return answer?.body ?? [];
}

/** Whether a call has failed because there is no such service. */
export const isAbsent = (failure: unknown) =>
  failure instanceof dbus.DBusError && /ServiceUnknown|NameHasNoOwner|Error\.Spawn/.test(failure.type);

export async function readBusProperty(
  bus: Bus,
  [destination, path, face]: Place,
  name: string,
): Promise<unknown> {
  const properties: Place = [destination, path, 'org.freedesktop.DBus.Properties'];
  const [value] = await callBus(bus, properties, 'Get', 'ss', face, name);
  return value instanceof Variant ? value.value : undefined;
}

interface Signal {
  member: string;
  interface?: string;
  path?: string;
  sender?: string;
  /** If set, only signals whose first value is this text are heard. */
  arg0?: string;
}

export async function hearBus(
  bus: Bus,
  signal: Signal,
  hear: (values: unknown[], face: string, path: string) => void,
) {
  bus.on('message', ({ type, member, path, interface: face, body }) => {
    const isMeant =
      type === dbus.MessageType.SIGNAL &&
      member === signal.member &&
      face === (signal.interface ?? face) &&
      path === (signal.path ?? path) &&
      (signal.arg0 === undefined || body[0] === signal.arg0);
    if (isMeant) hear(body, face, path);
  });
  const rule = Object.entries(signal).map(([name, value]) => `,${name}='${value}'`);
  await callBus(bus, busItself, 'AddMatch', 's', `type='signal'${rule.join('')}`);
}

interface Offer {
  properties?: Record<string, [signature: string, read: () => unknown]>;
  methods?: Record<string, [takes: string, gives: string, run: (...values: never[]) => unknown]>;
}

/** Offers an object to other programs. Returns a function that sends signals from the object. */
export function offerObject(bus: Bus, path: string, face: string, { properties = {}, methods = {} }: Offer) {
  class Offered extends dbus.interface.Interface {
    constructor() {
      super(face);
      // the package's class fields hide the members that `configureMembers` adds to the prototype
      for (const field of ['$properties', '$methods', '$signals'] as const) delete this[field];
    }
  }
  for (const [name, [, get]] of Object.entries(properties)) {
    Object.defineProperty(Offered.prototype, name, { get });
  }
  for (const [name, [, gives, run]] of Object.entries(methods)) {
    const value = (...values: never[]) => {
      const result = run(...values);
      return gives ? result : undefined; // the package throws for a value without a signature
    };
    Object.defineProperty(Offered.prototype, name, { value });
  }
  const mapValues = <From, To>(from: Record<string, From>, change: (value: From) => To) =>
    Object.fromEntries(Object.entries(from).map(([name, value]) => [name, change(value)]));
  Offered.configureMembers({
    properties: mapValues(properties, ([signature]) => ({ signature, access: 'read' as const })),
    methods: mapValues(methods, ([inSignature, outSignature]) => ({ inSignature, outSignature })),
  });
  bus.export(path, new Offered());

  return (signal: string, signature = '', ...values: unknown[]) => {
    try {
      bus.send(dbus.Message.newSignal(path, face, signal, signature, values));
    } catch {
      // the bus is gone
    }
  };
}
