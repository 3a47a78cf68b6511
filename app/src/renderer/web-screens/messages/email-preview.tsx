import './messages.css';
import { useMemo, useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { useI18n, useWhileShown } from '../runtime/index.ts';
import { Failure } from '../kit/index.ts';
import { emailPreviewDocument } from './email-document.ts';
import type { MessageForm } from './message-form.ts';
import { useOpenedDesignCount } from './opened-designs.ts';
import type { MessageApi } from './requests.ts';

const QUIET_MS = 300;

interface Props {
  value: Pick<MessageForm, 'subject' | 'body_html' | 'email_options'>;
  api?: MessageApi;
}

/**
 * The email as the platform would send it, in a frame without scripts or links. Updated after a pause in typing, since
 * each update draws the whole email.
 */
export default function EmailPreview({ value, api }: Props) {
  const { say } = useI18n();
  const [isPhone, setPhone] = useState(false);
  const design = useOpenedDesignCount();
  const [designWithImages, showImagesOf] = useState<number>();
  const showsImages = designWithImages === design;
  const { subject = '', body_html = '', email_options = {} } = value;
  const key = JSON.stringify({ subject, body_html, email_options });
  const [shown, setShown] = useState({ key: '', html: body_html, subject: '', error: '' });
  const isCurrent = shown.key === key;

  useWhileShown(
    ({ later, newest }) => {
      if (isCurrent) return;
      const isWanted = newest()();
      const own = { key, html: body_html, subject: '', error: '' };
      later(QUIET_MS, async () => {
        if (!api || !subject.trim() || !body_html.trim()) return setShown(own);
        const next = await api.previewEmail({ subject, body_html, email_options }).then(
          ({ html, subject: filled }) => ({ ...own, html: html || body_html, subject: filled }),
          (failure: unknown) => ({ ...own, error: messageOf(failure) }),
        );
        if (isWanted()) setShown(next);
      });
    },
    [key, api],
  );

  const page = useMemo(() => emailPreviewDocument(shown.html, showsImages), [shown.html, showsImages]);
  const frame = useArrivingDocument(page);
  return (
    <section className="msg-preview msg-mail" aria-label={say('Email preview')} aria-busy={!isCurrent}>
      <header className="ns-row">
        <strong className="ns-grow" dir="auto">
          {(isCurrent && shown.subject) || subject || say('Email subject')}
        </strong>
        <button type="button" className="ghost" onClick={() => setPhone(!isPhone)}>
          {isPhone ? say('Desktop view') : say('Mobile view')}
        </button>
      </header>
      <iframe
        aria-label={say('Email preview')}
        sandbox=""
        referrerPolicy="no-referrer"
        className={isPhone ? 'phone' : undefined}
        {...frame}
      />
      <footer className="ns-row">
        <button
          type="button"
          className="ghost"
          onClick={() => showImagesOf(showsImages ? undefined : design)}
        >
          {showsImages ? say('Hide external images') : say('Show external images')}
        </button>
        <span className="ns-faint">
          {say('Sample data. Sender details and unsubscribe are added when sending.')}
        </span>
      </footer>
      <Failure>{isCurrent && shown.error}</Failure>
    </section>
  );
}

/**
 * The document of a sandboxed frame. A new one waits until the last has loaded: if `srcDoc` is replaced before `load`,
 * the frame stays empty for good. This happens only in the app's real windows, not in tests.
 */
function useArrivingDocument(page: string) {
  const [srcDoc, setDocument] = useState(page);
  const [hasArrived, setArrived] = useState(false);
  if (hasArrived && srcDoc !== page) {
    setDocument(page);
    setArrived(false);
  }
  return { srcDoc, onLoad: () => setArrived(true) };
}
