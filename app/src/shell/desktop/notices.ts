// Notices on Linux, by the desktop's notification service.
import { messageOf } from '../../shared/error-mark.ts';
import type { Notice, NoticeOutcome, Notices } from '../types.ts';
import { callBus, hearBus, isAbsent, Variant, type Bus, type Place } from './bus.ts';
import type { DesktopApp } from './services.ts';

const name = 'org.freedesktop.Notifications';
export const noticeService: Place = [name, '/org/freedesktop/Notifications', name];

const unsupported: NoticeOutcome = { shown: false, reason: 'unsupported' };

export function openNotices(session: Promise<Bus | null>, app: DesktopApp): Notices {
  const clicks = new Map<unknown, () => void>();
  let listening: Promise<unknown> | undefined;

  /**
   * Listens to a signal about notices. Handles a click a moment later, since it may arrive together with the answer
   * that contains the notice's id.
   */
  const hear = (bus: Bus, member: string, then: (id: unknown) => void) =>
    hearBus(bus, { sender: name, interface: name, member }, ([id]) => void setImmediate(then, id));

  const listen = (bus: Bus) =>
    Promise.all([
      hear(bus, 'ActionInvoked', (id) => clicks.get(id)?.()),
      hear(bus, 'NotificationClosed', (id) => clicks.delete(id)),
    ]);

  async function send(bus: Bus, { title, body, onClick }: Notice) {
    await (listening ??= listen(bus));
    const [abilities] = await callBus(bus, noticeService, 'GetCapabilities');
    const readsMarkup = Array.isArray(abilities) && abilities.includes('body-markup');
    const texts = [title, readsMarkup ? withoutMarkup(body) : body].map((text) => text.replaceAll('\0', ''));
    const actions = onClick ? ['default', app.title] : [];
    const hints = { 'desktop-entry': new Variant('s', app.id) };
    const [replacesNone, usualTime] = [0, -1];
    const values = [app.title, replacesNone, app.icon, ...texts, actions, hints, usualTime];
    const [id] = await callBus(bus, noticeService, 'Notify', 'susssasa{sv}i', ...values);
    if (onClick) clicks.set(id, onClick);
    // the id may be that of an older notice, because a restarted service begins with the same ids again
    else clicks.delete(id);
  }

  return {
    async show(notice) {
      const bus = await session;
      if (!bus) return unsupported;
      try {
        await send(bus, notice);
        return { shown: true };
      } catch (failure) {
        if (isAbsent(failure)) return unsupported;
        const detail = messageOf(failure);
        return { shown: false, reason: 'refused', detail };
      }
    },
  };
}

const withoutMarkup = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
