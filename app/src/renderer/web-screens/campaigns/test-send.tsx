import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import {
  Failure,
  Field,
  Ltr,
  UserText,
  TextInput,
  useCopyOf,
  useOneAction,
  useWorkingCopy,
} from '../kit/index.ts';
import { missingPartOf } from '../messages/missing-parts.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n, useWhileShown } from '../runtime/index.ts';
import type { CampaignForm } from './campaign-form.ts';
import type { CampaignApi } from './requests.ts';
import { errorOf, isFinal, outcomeOf, type TestOutcome, type TestSend } from './test-outcome.ts';

const FOLLOWS_EVERY_MS = 3000;

interface Props {
  api: CampaignApi;
  value: CampaignForm;
  senders: WhatsAppNumber[];
  templates: MessageTemplate[];
  disabled: boolean;
}

/** Sends the real message to one phone number, and follows it until it has arrived. */
export function CampaignTestSend({ api, value, senders, templates, disabled }: Props) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  const copy = useWorkingCopy(useCopyOf()('test'), () => ({
    ...{ phone: '', name: '', picked: '' },
    /** The last request. If it is repeated under the same id, even after a restart, the message isn't sent twice. */
    last: { id: '', text: '' },
  }));
  const { phone, name, picked } = copy.value;
  const [result, setResult] = useState<TestSend>();
  const { busy: isSending, error, setError, run } = useOneAction();

  const chosen = selectedSenderIds(value);
  const sender = chosen.includes(picked) ? picked : (chosen[0] ?? '');

  const send = () =>
    run(async () => {
      const { template_name, template_language, template_params, header_media_url = '' } = value;
      const body = {
        ...{ phone, first_name: name, sender_phone_number_id: sender },
        ...{ template_name, template_language, template_params, header_media_url },
      };
      const text = JSON.stringify(body);
      const isSame = !result && copy.value.last.text === text;
      const last = isSame ? copy.value.last : { id: crypto.randomUUID(), text };
      copy.set({ last });
      setResult(await copy.send(() => api.sendTest({ ...body, request_id: last.id })));
      copy.saved({ ...copy.value, last }); // the fields stay filled in for another try
    });

  async function refresh(isWanted = () => true) {
    if (!result) return;
    try {
      const now = await api.testSend(result.id);
      if (!isWanted()) return;
      setResult((shown) => (shown?.id === result.id ? now : shown)); // another test may have been sent meanwhile
      setError('');
    } catch (failure) {
      if (isWanted()) setError(messageOf(failure));
    }
  }
  const isFollowed = isOpen && !isSending && !!result?.id && !isFinal(outcomeOf(result));
  useWhileShown(
    ({ every, newest }) => {
      if (!isFollowed) return;
      const isWanted = newest()();
      void refresh(isWanted);
      every(FOLLOWS_EVERY_MS, () => refresh(isWanted));
    },
    [isFollowed, result?.id],
  );

  const isReady = !!phone.trim() && !!sender && !missingPartOf(value, value.channel, templates);
  return (
    <section className="cmp-test">
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {say('Send a test')}
      </button>
      {isOpen && (
        <div className="msg-group">
          <p className="ns-faint">
            {say(
              'Only the test number receives this message. It is saved as a contact without joining a list. Use your number or an authorized test recipient. Meta messaging charges may apply.',
            )}
          </p>
          <fieldset className="msg-fields" disabled={isSending}>
            <Field label={say('Test phone including country code')}>
              <TextInput
                type="tel"
                dir="ltr"
                className="web-ltr"
                placeholder="+15550123456"
                value={phone}
                onChange={(text) => copy.set({ phone: text })}
              />
            </Field>
            <Field label={say('Personalization name (optional)')}>
              <TextInput value={name} onChange={(text) => copy.set({ name: text })} />
            </Field>
            <Field label={say('Test sender')}>
              <select value={sender} onChange={({ target }) => copy.set({ picked: target.value })}>
                {!chosen.length && <option value="">{say('Choose a sender first')}</option>}
                {chosen.map((id) => {
                  const one = senders.find((number) => number.id === id);
                  return (
                    <option key={id} value={id}>
                      {[one?.phone ?? id, one?.verified_name || one?.account_alias]
                        .filter(Boolean)
                        .join(' · ')}
                    </option>
                  );
                })}
              </select>
            </Field>
          </fieldset>
          <div className="ns-row">
            <button type="button" disabled={disabled || isSending || !isReady} onClick={send}>
              {isSending
                ? say('Sending test…')
                : result
                  ? say('Send another test')
                  : say('Send to test number')}
            </button>
          </div>
          <Failure>{error}</Failure>
          {result && <Result result={result} senders={senders} onRefresh={() => refresh()} />}
        </div>
      )}
    </section>
  );
}

const PAYMENT = /payment|billing|131042/i;

function Result({
  result,
  senders,
  onRefresh,
}: {
  result: TestSend;
  senders: WhatsAppNumber[];
  onRefresh(): Promise<void>;
}) {
  const { say, lang } = useI18n();
  const headlines: Record<TestOutcome, string> = {
    delivered: say('Test delivered on WhatsApp'),
    failed: say('Test failed'),
    accepted: say('Meta accepted the message; awaiting delivery'),
    queued: say('Test queued'),
  };
  const outcome = outcomeOf(result);
  const why = errorOf(result);
  const sender = senders.find(({ id }) => id === result.sender_phone_number_id);
  return (
    <div role="status" className="cmp-result">
      <strong>{headlines[outcome]}</strong>
      {why && (
        <p className="failure" dir="auto">
          {lang === 'he' && PAYMENT.test(why)
            ? 'Meta חסמה את השליחה בגלל בעיית תשלום בחשבון WhatsApp Business. יש לבדוק את אמצעי התשלום של החשבון הבא.'
            : why}
        </p>
      )}
      <p className="muted">
        {sender && <UserText text={sender.account_name || sender.account_alias || sender.verified_name} />}
        {' · '}
        <Ltr text={sender?.phone ?? result.sender_phone_number_id} />
        {' · WABA: '}
        <Ltr text={result.sender_waba_id} />
      </p>
      <p className="ns-faint">{say('The test is saved in campaign history.')}</p>
      <button type="button" className="ghost" onClick={onRefresh}>
        {say('Refresh status')}
      </button>
    </div>
  );
}
