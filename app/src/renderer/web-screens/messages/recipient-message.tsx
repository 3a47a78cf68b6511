import { useId, useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { Failure, formatPlatformTime, Ltr } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import type { MessageApi } from './requests.ts';

interface Props {
  api: MessageApi;
  campaignId: string;
  recipientId: string;
}

type Copy = Awaited<ReturnType<MessageApi['recipientMessage']>>;

/** The exact message that one recipient of a campaign was sent. It's read again at each opening. */
export function RecipientMessageCopy({ api, campaignId, recipientId }: Props) {
  const { say } = useI18n();
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [state, setState] = useState<{ copy?: Copy; error?: string }>();

  async function open() {
    setOpen(true);
    setState(undefined);
    try {
      setState({ copy: await api.recipientMessage(campaignId, recipientId) });
    } catch (failure) {
      setState({ error: messageOf(failure) });
    }
  }
  const isLoading = isOpen && !state;
  return (
    <>
      <button
        type="button"
        className="web-link"
        aria-expanded={isOpen}
        aria-controls={id}
        disabled={isLoading}
        onClick={() => (isOpen ? setOpen(false) : open())}
      >
        {say('Message copy')}
      </button>
      <div id={id} className="msg-copy" hidden={!isOpen}>
        {isLoading && <p role="status">{say('Loading…')}</p>}
        <Failure>{state?.error}</Failure>
        {state && !state.error && <MessageCopy copy={state.copy} />}
      </div>
    </>
  );
}

function MessageCopy({ copy }: { copy: Copy }) {
  const { say, lang } = useI18n();
  if (!copy)
    return (
      <p className="ns-faint">
        {say(
          'No content snapshot was saved for this message. Its historical personalized content cannot be verified.',
        )}
      </p>
    );
  return (
    <>
      <p className="ns-faint">{say('Snapshot saved before the send attempt; not a delivery receipt.')}</p>
      <p className="ns-faint">{formatPlatformTime(copy.capturedAt, lang, { seconds: true })}</p>
      <p>
        <Ltr text={`${copy.from} → ${copy.to}`} />
      </p>
      {copy.sections.map((text, at) => (
        <p key={at} className="msg-lines" dir="auto">
          {text}
        </p>
      ))}
      <details className="msg-more">
        <summary>{say('Template and parameters')}</summary>
        <pre className="ns-code" dir="ltr">
          {JSON.stringify(copy.details, null, 2)}
        </pre>
      </details>
    </>
  );
}
