import type { ReactNode } from 'react';
import { asText } from '../../../screens/host/index.ts';
import { partsInZone, zoneOrUtc } from '../../../../shared/zoned-time.ts';
import { serverDate } from '../../../shared/platform-time.ts';
import { formatCount, Icon, UserText, statusLabel, statusTone, ToneBadge } from '../../kit/index.ts';
import { describeReminderOffset, describeStepOffset, formatInZone } from '../../messages/send-times.ts';
import { dateFormatter } from '../../runtime/formatters.ts';
import { useI18n } from '../../runtime/index.ts';
import { channelLabel, type Campaign } from './campaign-records.ts';

/** The time for which a send is planned. For a time window, its start and end. */
export const timeOf = (
  { send_strategy, send_window_start_at, send_window_end_at, zone }: Campaign,
  lang: string,
) =>
  [send_window_start_at, ...(send_strategy === 'window' ? [send_window_end_at] : [])]
    .map((time) => formatInZone(time, zone, lang))
    .join(' – ');

export function SendStatus({ send: { status, channel, dispatch_completed_at } }: { send: Campaign }) {
  const speech = useI18n();
  const emailQueued = channel === 'email' && !!dispatch_completed_at;
  return (
    <ToneBadge tone={statusTone(status)}>
      {statusLabel(status, speech, { scheduled: true, emailQueued })}
    </ToneBadge>
  );
}

interface Props {
  send: Campaign;
  audience: string;
  message: ReactNode;
  actions: ReactNode;
}

/** A planned send as a card that begins with its date. */
export function SendCard({ send, audience, message, actions }: Props) {
  const speech = useI18n();
  const { say, lang, localizeError } = speech;
  const { schedule, channel, zone } = send;
  const start = serverDate(send.send_window_start_at);
  const isKnown = !Number.isNaN(start.getTime());
  const timeZone = zoneOrUtc(zone);
  const part = (options: Intl.DateTimeFormatOptions) =>
    dateFormatter(lang, { ...options, timeZone }).format(start);
  return (
    <>
      <div className="aud-send">
        <p className="aud-date">
          <span>{isKnown ? part({ month: 'short' }) : '—'}</span>
          <strong>{isKnown ? String(partsInZone(start, timeZone).d).padStart(2, '0') : '—'}</strong>
          {isKnown && <span>{part({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })}</span>}
        </p>
        <div className="ns-grow">
          <h2>
            <UserText text={send.name} namesRow />
          </h2>
          <SendStatus send={send} />
        </div>
      </div>
      <p className="ns-faint">
        <Icon name={channel === 'email' ? 'mail' : 'message'} size={12} /> {channelLabel(channel, say)} ·{' '}
        <UserText text={audience} /> · {formatCount(send.total, lang)} {say('contacts at last check')}
      </p>
      {message}
      {!!schedule?.series_name && (
        <p>
          <UserText text={asText(schedule.series_name)} /> · {say('Send {0}', [asText(schedule.step_number)])}
        </p>
      )}
      {schedule?.minutes_before !== undefined && (
        <p>{describeReminderOffset(Number(schedule.minutes_before), speech)}</p>
      )}
      {schedule?.offset_minutes !== undefined && (
        <p>{describeStepOffset(Number(schedule.offset_minutes), speech)}</p>
      )}
      <p className="muted">
        {timeOf(send, lang)} · <bdi>{zone}</bdi>
      </p>
      {send.last_error && (
        <p className="failure" dir="auto">
          {localizeError(send.last_error)}
        </p>
      )}
      {actions}
    </>
  );
}
