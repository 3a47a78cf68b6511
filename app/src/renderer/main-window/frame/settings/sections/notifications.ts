import type {
  NotifyChannel,
  NotifyChoices,
  NotifyPrefs,
} from '../../../../../shared/records/owner-settings.ts';
import type { SettingRow } from '../../../../controls/setting-row.ts';
import { button, el } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { isolate } from '../../../../words/isolate.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { onThisSystem } from '../../../../words/system-words.ts';
import { openVerifyModal } from '../../../chat/agents/index.ts';
import { ownCalls, reading, type Reading } from '../read-state.ts';
import { focusWithin, row, type Row } from '../row.ts';

type Notify = Omit<NotifyPrefs, 'channels'> & NotifyChoices & { whatsappVerified: boolean };

const channelsInOrder: NotifyChannel[] = ['whatsapp', 'email', 'telegram'];

export function notificationRows(): Row[] {
  const notify = reading(readNotify);
  const save = savesInTurn(notify);

  const channelSwitch = (channel: NotifyChannel) => ({
    id: `settings-channel-${channel}`,
    isOn: (prefs: Notify) => reaches(prefs, channel),
    locked: ({ whatsappVerified }: Notify) => channel === 'whatsapp' && !whatsappVerified,
    write: (isOn: boolean) =>
      save((prefs) => ({
        channels: channelsInOrder.filter((one) => (one === channel ? isOn : reaches(prefs, one))),
      })),
  });

  return [
    row({
      label: 'set_notify_desktop',
      about: onThisSystem('set_notify_desktop_desc'),
      local: true,
      reads: notify,
      toggle: {
        id: 'settings-notify-desktop',
        isOn: ({ desktop }) => desktop,
        write: async (isOn) => notify.merge({ desktop: await qv2.settingsSetDesktopNotify(isOn) }),
      },
    }),
    row({
      label: 'set_notify_whatsapp',
      about: 'set_notify_whatsapp_desc',
      reads: notify,
      toggle: channelSwitch('whatsapp'),
      fill: (parts) => whatsappGate(parts, notify),
    }),
    row({
      label: 'set_notify_email',
      about: 'set_notify_email_desc',
      reads: notify,
      toggle: channelSwitch('email'),
    }),
    row({
      id: 'settings-notify-email-row',
      label: 'set_notify_email_to',
      reads: notify,
      shownIf: (prefs) => reaches(prefs, 'email'),
      says: {
        id: 'settings-notify-email-hint',
        text: ({ emailDefault }) => tf('set_notify_email_hint', { email: isolate(emailDefault) }),
      },
      field: {
        id: 'settings-notify-email',
        type: 'email',
        maxLength: 200,
        text: ({ email }) => email,
        placeholder: ({ emailDefault }) => emailDefault,
        write: (email) => save(() => ({ email })),
      },
    }),
    row({
      id: 'settings-notify-telegram-row',
      label: 'set_notify_telegram',
      about: 'set_notify_telegram_desc',
      reads: notify,
      shownIf: ({ telegramChatId }) => telegramChatId !== '',
      toggle: channelSwitch('telegram'),
    }),
  ];
}

/** Reads the notification settings. If the WhatsApp status can't be read, the switch for WhatsApp stays usable. */
async function readNotify(): Promise<Notify> {
  const own = ownCalls();
  const [prefs, status] = await Promise.all([own.settingsNotify(), own.waVerifyStatus().catch(() => null)]);
  return { ...prefs, whatsappVerified: status?.verified !== false };
}

const reaches = ({ channels, whatsappVerified }: Notify, channel: NotifyChannel) =>
  channels.includes(channel) && (channel !== 'whatsapp' || whatsappVerified);

/** Saves one change after the other. The channels are stored as one list, so each save starts from the latest list. */
function savesInTurn(notify: Reading<Notify>) {
  let last: Promise<unknown> = Promise.resolve();
  return (change: (prefs: Notify) => Partial<NotifyChoices>): Promise<void> => {
    const saved = last.then(async () => {
      const own = ownCalls();
      const known = notify.value();
      if (known)
        notify.merge(await own.settingsSetNotify(change({ ...known, ...(await own.settingsNotify()) })));
    });
    last = Promise.allSettled([saved]);
    return saved;
  };
}

function whatsappGate({ row: element, text }: SettingRow, notify: Reading<Notify>) {
  async function verify() {
    if (!(await openVerifyModal())) return;
    await notify.readAgain();
    focusWithin(element);
  }
  const gate = text.appendChild(el('p', 'set-gate'));
  gate.hidden = true;
  gate.append(
    el('span', '', () => t('set_notify_wa_unverified')),
    button('tiny-btn', () => t('set_notify_wa_verify'), verify),
  );
  return ({ whatsappVerified }: Notify) => void (gate.hidden = whatsappVerified);
}
