import { useEffect, useState, type FormEvent } from 'react';
import {
  Failure,
  Field,
  EarlierChangesNote,
  Ltr,
  Switch,
  TextInput,
  useCopyOf,
  useSecretPanel,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { TickList } from '../tick-list.tsx';
import type { BusinessConnectionsProps } from '../panel-props.ts';
import { PanelSection } from '../panel-section.tsx';
import { PhoneError } from '../request.ts';
import { webhookDelivery } from './labels.ts';
import { LoadingNote } from './loading-note.tsx';
import type { LeadWebhookConfiguration, LeadWebhookState } from './records.ts';
import type { Connections } from './requests.ts';

interface LeadWebhookProps extends Pick<BusinessConnectionsProps, 'doc' | 'profile' | 'task'> {
  api: Connections;
}

type Form = LeadWebhookConfiguration & { rotates: boolean };

const NOT_READ: Form = { url: '', enabled: false, fields: [], rotates: false, version: undefined };

/** Sends confirmed leads, signed, to another system of the owner's. Saved apart from the flow, and applies at once. */
export function LeadWebhook({ api, doc, profile, task }: LeadWebhookProps) {
  const speech = useI18n();
  const { say } = speech;
  const { toast } = useScreen();
  const [state, setState] = useState<LeadWebhookState>();
  const copy = useWorkingCopy<Form>({ ...useCopyOf()('webhook'), isRecord: true }, () => NOT_READ);
  const { value: form, set } = copy;
  const { secrets, makeSecret, showSecret } = useSecretPanel(
    `webhook ${profile.id}`,
    say('Signing secret · shown once'),
  );

  const edit = ({ configuration }: LeadWebhookState) =>
    copy.mergeRecord({ ...configuration, rotates: false });
  const load = () =>
    task(async () => {
      const now = await api.webhook();
      setState(now);
      edit(now);
    });
  useEffect(() => {
    if (!state) void load();
  }, [api]);

  if (!state) return <LoadingNote text={say('Loading…')} onReload={load} />;

  const save = () =>
    task(async () => {
      // a save changes the version, and reading the new one may have failed
      const version = form.version ?? (await api.webhook()).configuration.version;
      const { secret, isLost } = await makeSecret(() =>
        copy.send(() => api.saveWebhook({ ...form, version }, form.rotates)),
      );
      if (secret) showSecret(secret, { name: profile.name, of: profile.id });
      copy.saved(form, { ...form, version: undefined, rotates: isLost });
      if (!isLost) toast(say('Saved'), 'ok');
      const now = await api.webhook();
      setState(now);
      copy.mergeRecord({ ...now.configuration, rotates: isLost });
      if (isLost) throw new PhoneError('secret_lost');
    });
  /** Reads the deliveries. The form stays as it is, since it may have unsaved edits. */
  const readDeliveries = async () => setState(await api.webhook());
  function submit(event: FormEvent) {
    event.preventDefault();
    void save();
  }

  return (
    <>
      <PanelSection
        title={say('Send leads to another system')}
        text={say(
          'A signed webhook follows a confirmed lead from a real call. Explicitly select the fields to share. Simulations never send.',
        )}
      >
        <Failure>{state.disabled && say('Webhook delivery is disabled at platform level.')}</Failure>
        <form noValidate className="voice-part" onSubmit={submit}>
          <EarlierChangesNote copy={copy} />
          <Field label={say('HTTPS destination')}>
            <TextInput
              type="url"
              dir="ltr"
              className="web-ltr"
              placeholder="https://crm.example.com/voice-leads"
              value={form.url}
              onChange={(url) => set({ url })}
            />
          </Field>
          <Switch
            label={say('Enable delivery to this destination')}
            checked={form.enabled}
            onChange={(enabled) => set({ enabled })}
          />
          <TickList
            legend={say('Fields allowed to leave')}
            options={doc.fields.map(({ key, label }) => ({ id: key, name: label || key }))}
            chosen={form.fields}
            onChange={(fields) => set({ fields })}
          />
          <Switch
            label={say('Rotate signing secret')}
            checked={form.rotates}
            onChange={(isOn) => set({ rotates: isOn })}
          />
          <p className="ns-faint">
            {say(
              'Saving applies immediately to future deliveries; configuration changes cancel old pending jobs. An in-flight request cannot be recalled.',
            )}
          </p>
          <button type="submit" className="primary">
            {say('Save connection')}
          </button>
        </form>
        {secrets}
        <details>
          <summary>{say('Receiver verification')}</summary>
          <p>
            <Ltr
              text={'HMAC-SHA256(secret, X-Voice-Timestamp + "." + raw body) → X-Voice-Signature: v1=<hex>'}
            />
          </p>
          <p className="ns-faint">
            {say(
              'Check timestamp, signature and X-Voice-Event for deduplication. Delivery retries up to 8 times. HTTP acceptance is not proof of downstream completion.',
            )}
          </p>
        </details>
      </PanelSection>
      <PanelSection title={say('Recent deliveries')}>
        {!state.deliveries.length && (
          <p className="muted">{say('No deliveries yet. They appear here after real calls.')}</p>
        )}
        <ul className="voice-events">
          {state.deliveries.map(({ id, status, attempts }) => (
            <li key={id} className="ns-row">
              <p>
                <Ltr text={id} namesRow />
                {` · ${webhookDelivery(speech, status)} · `}
                {attempts === 1 ? say('1 attempt') : say('{0} attempts', [attempts])}
              </p>
              {status === 'failed' && (
                <button
                  type="button"
                  onClick={() =>
                    task(async () => {
                      await api.retryDelivery(id);
                      await readDeliveries();
                    })
                  }
                >
                  {say('Retry')}
                </button>
              )}
            </li>
          ))}
        </ul>
        <button type="button" onClick={() => task(readDeliveries)}>
          {say('Refresh deliveries')}
        </button>
      </PanelSection>
    </>
  );
}
