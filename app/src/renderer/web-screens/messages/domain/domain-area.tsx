import { useState } from 'react';
import type { EmailSender } from '../email-senders.ts';
import type { MessageApi } from '../requests.ts';
import { useI18n } from '../../runtime/index.ts';
import { DomainPurchasePanel } from './purchase-panel.tsx';
import { DomainSenderSetup } from './sender-panel.tsx';

interface Props {
  api: MessageApi;
  sender: EmailSender;
  /** Called when the senders have to be read again. */
  onChanged(): unknown;
}

/** Sets up a sender on the business's own domain, which it already has or buys here. */
export default function DomainArea({ api, sender, onChanged }: Props) {
  const { say } = useI18n();
  const [selected, setSelected] = useState<{ domain: string }>();
  const [bought, setBought] = useState<string[]>([]);
  const [hasDomain, setHasDomain] = useState<boolean>();
  const [setup] = useState(() => api.domainOf(sender.app_id));
  return (
    <div className="msg-editor">
      <details className="msg-more" open={hasDomain !== true}>
        <summary>{say('Choose or buy a domain')}</summary>
        <DomainPurchasePanel
          api={api.purchases}
          onSelect={(domain) => setSelected({ domain })}
          onDomainsLoaded={setBought}
        />
      </details>
      <DomainSenderSetup
        api={setup}
        appId={sender.app_id}
        selected={selected}
        bought={bought}
        isActive={sender.ready && sender.provider !== 'gmail_composio'}
        onChanged={({ isAccepted, mode }) => {
          setHasDomain(isAccepted && mode === 'custom_domain');
          onChanged();
        }}
      />
    </div>
  );
}
