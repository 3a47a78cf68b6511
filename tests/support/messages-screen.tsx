// A screen that only writes messages: `/test/email`, `/test/sms`, `/test/whatsapp_template`. It stands in for the
// screens that send them, and shows the record that they would store.
import { useMemo, useState } from 'react';
import { useParams } from 'react-router';
import { useRequester } from '../../app/src/renderer/web-screens/outreach/requests.ts';
import { webScreen } from '../../app/src/renderer/web-screens/host/index.ts';
import { deferredFeature } from '../../app/src/renderer/web-screens/kit/index.ts';
import { MessageContentEditor } from '../../app/src/renderer/web-screens/messages/message-content-editor.tsx';
import {
  selectedSenderIds,
  type MessageForm,
} from '../../app/src/renderer/web-screens/messages/message-form.ts';
import { messageApi } from '../../app/src/renderer/web-screens/messages/requests.ts';
import { SmsPreview } from '../../app/src/renderer/web-screens/messages/sms-preview.tsx';
import type { MessageTemplate } from '../../app/src/renderer/web-screens/messages/templates.ts';
import { WhatsAppSenderPicker } from '../../app/src/renderer/web-screens/messages/whatsapp-sender-picker.tsx';
import { useRead } from '../../app/src/renderer/web-screens/runtime/index.ts';

const EmailPreview = deferredFeature(
  () => import('../../app/src/renderer/web-screens/messages/email-preview.tsx'),
);

function Page() {
  const { place: channel = 'email' } = useParams();
  return <Writing key={channel} channel={channel} />;
}

function Writing({ channel }: { channel: string }) {
  const request = useRequester();
  const api = useMemo(() => messageApi(request), [request]);
  const [form, setForm] = useState<MessageForm>({ channel });
  const [made, setMade] = useState<MessageTemplate[]>([]);
  const senders = useRead('senders', api.accounts.numbers).data ?? [];
  const senderIds = selectedSenderIds(form);
  const templates = useRead(`templates ${senderIds[0]}`, async () =>
    senderIds[0] ? api.officialTemplates(senderIds[0]) : [],
  ).data;
  return (
    <div className="ns-page wide">
      {channel === 'whatsapp_template' && (
        <WhatsAppSenderPicker value={form} onChange={setForm} senders={senders} accounts={api.accounts} />
      )}
      <MessageContentEditor
        value={form}
        onChange={setForm}
        templates={[...made, ...(templates ?? [])]}
        messageAuthoring={{ api, senders, senderIds, onTemplateCreated: (one) => setMade([one, ...made]) }}
      />
      {channel === 'email' && <EmailPreview value={form} api={api} />}
      {channel === 'sms' && <SmsPreview value={form} />}
      <p className="record" hidden>
        {JSON.stringify(form)}
      </p>
    </div>
  );
}

export const { mount, words } = webScreen({
  page: Page,
  hebrew: () => import('../../app/src/renderer/web-screens/messages/words/he.json'),
});
