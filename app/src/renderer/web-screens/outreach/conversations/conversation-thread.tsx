import { useCallback, useState } from 'react';
import { BackButton, Failure, Ltr, ToneBadge } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { useWords } from '../words.ts';
import { ContactAvatar } from './contact-avatar.tsx';
import { ConversationActions } from './conversation-actions.tsx';
import type { WhatsAppConversation, WhatsAppMessage } from './conversation-records.ts';
import { MessageDetailsDialog } from './message-details.tsx';
import { MessageRow } from './message-row.tsx';
import { useThread } from './use-thread.ts';

interface Props {
  conversation: WhatsAppConversation;
  /** Goes back to the list of conversations. Missing where the list is shown beside the conversation. */
  onBack?(): void;
  onTyping(): void;
  onRefresh(): void;
}

export function ConversationThread({ conversation, onBack, onTyping, onRefresh }: Props) {
  const { say } = useI18n();
  const tx = useWords();
  const { api, revision } = useAudience();
  const { key, name, phone, contact_email, campaign_name, template_name, hasUnsubscribed } = conversation;
  const thread = useThread(api, key, revision);
  const [selected, setSelected] = useState<WhatsAppMessage>();
  const select = useCallback((message: WhatsAppMessage) => setSelected(message), []);
  const messages = thread.messages.length ? thread.messages : thread.isLoaded ? [] : conversation.recent;
  return (
    <section className="aud-thread" aria-label={name}>
      <header>
        {onBack && (
          <BackButton
            aria-label={say('Back to conversations')}
            data-tip={say('Back to conversations')}
            onClick={onBack}
          />
        )}
        <ContactAvatar name={name} />
        <span className="set-text">
          <strong dir="auto">{name}</strong>
          <span className="ns-faint">
            <Ltr text={phone || contact_email || '-'} />
          </span>
        </span>
        <ToneBadge tone={hasUnsubscribed ? 'amber' : 'green'}>
          {hasUnsubscribed ? tx('option.unsubscribed') : tx('conversations.whatsapp')}
        </ToneBadge>
      </header>
      <div className="aud-scroll" tabIndex={0} role="region" aria-label={say('Messages')}>
        <div>
          {thread.cursor && (
            <button
              type="button"
              className="ghost"
              disabled={thread.isLoadingOlder}
              onClick={thread.loadOlder}
            >
              {say('Earlier messages')}
            </button>
          )}
          <p className="aud-origin">{campaign_name || template_name || tx('option.campaign')}</p>
          {messages.length ? (
            <ol>
              {messages.map((message) => (
                <MessageRow key={message.id} message={message} onDetails={select} />
              ))}
            </ol>
          ) : (
            <p className="empty">{thread.isLoaded ? tx('empty.noMessages') : say('Loading messages…')}</p>
          )}
        </div>
      </div>
      <Failure>{thread.error}</Failure>
      <ConversationActions
        key={key}
        conversationKey={key}
        phone={phone}
        hasUnsubscribed={hasUnsubscribed}
        onTyping={onTyping}
        onRefresh={() => {
          void thread.refresh();
          onRefresh();
        }}
      />
      {selected && (
        <MessageDetailsDialog
          message={selected}
          conversation={conversation}
          onClose={() => setSelected(undefined)}
        />
      )}
    </section>
  );
}
