import { useState } from 'react';
import { copyText } from '../../../shared/copy-text.ts';
import { useOneAction } from '../../kit/index.ts';
import { useWhileShown, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText, type TimeClockError } from '../errors.ts';
import { TimeClockLoaded } from '../parts.tsx';
import { timeClock } from '../routes.ts';
import { t } from '../words.ts';

const COPIED_MS = 2000;

/** The employee's own address for clocking in and out. */
export function PersonalLinkSection({ employeeId }: { employeeId: string }) {
  const { toast } = useScreen();
  const link = useRead(employeeId, () => timeClock.personalLink(employeeId));
  const { busy, run } = useOneAction();
  const [isAsking, ask] = useState(false);
  const [isCopied, setCopied] = useState(false);
  useWhileShown(({ later }) => void (isCopied && later(COPIED_MS, () => setCopied(false))), [isCopied]);

  const renew = (old: string) =>
    run(async () => {
      try {
        link.put(await timeClock.newPersonalLink(employeeId, old));
        toast(t('linkReady'), 'ok');
      } catch (failure) {
        const { status } = failure as TimeClockError;
        const isRefusal = status >= 400 && status < 500;
        toast(isRefusal ? timeClockErrorText(failure) : t('linkNotMade'), 'error');
        await link.reload(); // after a failure, the old link may or may not still work
      }
      ask(false);
    });

  return (
    <section className="tc-part">
      <h3>{t('personalLink')}</h3>
      <TimeClockLoaded read={link} rows={1}>
        {(url) => (
          <>
            <div className="tc-link">
              <input
                readOnly
                dir="ltr"
                aria-label={t('personalLink')}
                value={url}
                onFocus={({ target }) => target.select()}
              />
              <button
                type="button"
                disabled={!url || busy}
                aria-live="polite"
                onClick={async () => setCopied(await copyText(url))}
              >
                {t(isCopied ? 'copied' : 'copy')}
              </button>
            </div>
            {isAsking ? (
              <div className="tc-ask" role="group" aria-label={t('newLink')}>
                <p>{t('newLinkConfirm')}</p>
                <button type="button" disabled={busy} onClick={() => ask(false)}>
                  {t('cancel')}
                </button>
                <button type="button" className="danger" disabled={busy} onClick={() => renew(url)}>
                  {t('createLink')}
                </button>
              </div>
            ) : (
              <button type="button" className="ghost" disabled={!url || busy} onClick={() => ask(true)}>
                {t('newLink')}
              </button>
            )}
          </>
        )}
      </TimeClockLoaded>
    </section>
  );
}
