import { useNavigate } from 'react-router';
import { useOneAction } from '../../kit/index.ts';
import { useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { formatPhone } from '../format.ts';
import { timeClock } from '../routes.ts';
import { t, type TimeClockWord } from '../words.ts';

const stateWords: Record<string, TimeClockWord> = {
  approved: 'waApproved',
  pending: 'waPending',
  rejected: 'waRejected',
};

/** Whether reminders can be sent from the business's own number. Hidden if the platform doesn't say. */
export function WhatsAppReminderRow() {
  const { toast } = useScreen();
  const navigate = useNavigate();
  const { busy, run } = useOneAction();
  const status = useRead('whatsapp', timeClock.whatsApp);
  if (!status.data) return null;
  const { connected, sender_display, template_status } = status.data;
  const needsMessage = connected && !['approved', 'pending'].includes(template_status);

  const prepare = () =>
    run(async () => {
      try {
        const now = await timeClock.prepareWhatsApp();
        if (now) status.put(now);
        toast(t('waPrepared'), 'ok');
      } catch (failure) {
        toast(timeClockErrorText(failure), 'error');
      }
    });

  return (
    <div className="set-row">
      <div className="set-text">
        <p className="set-label">{t('waRow')}</p>
        <p className="set-desc">
          {connected && sender_display && (
            <>
              <span className="web-ltr">{formatPhone(sender_display)}</span>
              {' · '}
            </>
          )}
          {t(connected ? (stateWords[template_status] ?? 'waMissing') : 'waNotConnected')}
        </p>
      </div>
      {!connected && (
        <button type="button" onClick={() => navigate('/connections')}>
          {t('connect')}
        </button>
      )}
      {needsMessage && (
        <button type="button" disabled={busy} onClick={prepare}>
          {t('waPrepare')}
        </button>
      )}
    </div>
  );
}
