// Events on Linux when the computer sleeps or wakes, and when the screen is unlocked.
import { makeEmitter } from '../emitter.ts';
import { hearBus, type Bus } from './bus.ts';
import type { PowerEvents } from './services.ts';

export function openPower(session: Promise<Bus | null>, system: Promise<Bus | null>) {
  const events = makeEmitter<PowerEvents>();
  let isLocked: unknown;

  const sleep = {
    sender: 'org.freedesktop.login1',
    interface: 'org.freedesktop.login1.Manager',
    member: 'PrepareForSleep',
  };
  const heard = [
    system.then(
      (bus) => bus && hearBus(bus, sleep, ([begins]) => events.emit(begins ? 'suspend' : 'resume')),
    ),
    // each desktop uses another service name, and some send the signal twice
    session.then((bus) => {
      const hear = ([isActive]: unknown[], face: string) => {
        if (!face.endsWith('.ScreenSaver') || isActive === isLocked) return;
        isLocked = isActive;
        if (!isActive) events.emit('unlock');
      };
      return bus && hearBus(bus, { member: 'ActiveChanged' }, hear);
    }),
  ];
  for (const each of heard) each.catch((error: unknown) => console.error('Power events:', error));
  return { on: events.on };
}
