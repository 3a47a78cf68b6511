import { memo } from 'react';
import { formatMessageTime, formatTimeOrDash, IconButton, Ltr, ToneBadge } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useWords } from '../words.ts';
import { messageStatus, textOf, type WhatsAppMessage } from './conversation-records.ts';
import { MessageMedia } from './message-media.tsx';

interface Props {
  message: WhatsAppMessage;
  /** Must be the same function each time, or all rows are redrawn. */
  onDetails(message: WhatsAppMessage): void;
}

/** One message of a thread. Memoized, so that only changed messages are redrawn. */
export const MessageRow = memo(function MessageRow({ message, onDetails }: Props) {
  const { say, lang } = useI18n();
  const tx = useWords();
  const { isOwn, created_at, media, location, contacts } = message;
  const { label, tone } = messageStatus(message, tx);
  const text = textOf(message);
  const isBare = !text && !media.length && !location && !contacts.length;
  return (
    <li className={isOwn ? 'aud-message own' : 'aud-message'} data-message={message.id}>
      <span className="web-unseen">{isOwn ? say('Outgoing message') : tx('conversations.received')}</span>
      {media.map((part) => (
        <MessageMedia key={part.url} part={part} />
      ))}
      {location && (
        <p dir="auto">
          {[location.name, location.address].filter(Boolean).join(', ')}
          <br />
          <Ltr text={`${location.latitude}, ${location.longitude}`} />
        </p>
      )}
      {contacts.map(({ name, phones }, at) => (
        <p key={at}>
          <strong dir="auto">{name}</strong>
          {phones.map((phone) => (
            <Ltr key={phone} text={phone} />
          ))}
        </p>
      ))}
      {(text || isBare) && (
        <p dir="auto" data-row-name="">
          {text || tx('conversations.templateMessage')}
        </p>
      )}
      <footer>
        <span data-row-name={text || isBare ? undefined : ''}>
          {formatMessageTime(created_at, lang) || formatTimeOrDash(created_at, lang)}
        </span>
        {(isOwn || message.isUnsubscribe) && <ToneBadge tone={tone}>{label}</ToneBadge>}
        <IconButton small icon="more" label={say('Message details')} onClick={() => onDetails(message)} />
      </footer>
    </li>
  );
});
