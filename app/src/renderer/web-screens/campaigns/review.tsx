import { joined } from '../../words/figures.ts';
import { formatCount, UserText } from '../kit/index.ts';
import { chosenTemplate } from '../messages/templates.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import { languageDisplayName, templateDisplayName, type MessageTemplate } from '../messages/templates.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n, useRead, type Speech } from '../runtime/index.ts';
import { isWhatsApp, type CampaignForm } from './campaign-form.ts';
import type { CampaignApi } from './requests.ts';
import type { StepId } from './steps.ts';
import { leavingSummary, senderSummary } from './summaries.ts';
import { CampaignTestSend } from './test-send.tsx';
import type { AudienceCount } from './use-audience-count.ts';

interface Props {
  api: CampaignApi;
  form: CampaignForm;
  templates: MessageTemplate[];
  senders: WhatsAppNumber[];
  source: string;
  audience: AudienceCount;
  conditions: string;
  reply: string;
  disabled: boolean;
  goTo(step: StepId): void;
}

function messageSummary(form: CampaignForm, templates: MessageTemplate[], speech: Speech): string {
  if (form.channel === 'sms') return form.body_text ?? '';
  if (form.channel === 'email') return form.subject ?? '';
  const name = templateDisplayName(chosenTemplate(templates, form) ?? form, speech);
  return name && joined(name, languageDisplayName(form.template_language ?? '', speech.lang));
}

function timingSummary(form: CampaignForm, speech: Speech): string {
  const { say } = speech;
  if (form.send_strategy === 'immediate') return say('Send immediately after confirmation');
  const leaving = leavingSummary(form, speech);
  return form.send_strategy === 'sequence'
    ? `${say('{0} sends', [form.sequence_steps?.length ?? 0])}\n${leaving}`
    : leaving;
}

export function CampaignReview(props: Props) {
  const { api, form, templates, senders, source, audience, conditions, reply, disabled, goTo } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const isEmail = form.channel === 'email';
  const read = useRead(`senders ${isEmail}`, async () =>
    isEmail ? (await api.writing.emailSenders()).senders : [],
  );
  const sender = read.data || read.error ? senderSummary(form, read.data ?? [], speech) : '…';
  const isCounted = !audience.isLoading && !audience.error;
  const people = isCounted && [
    say('Matching now: {0}', [formatCount(audience.count, lang)]),
    audience.leftOut > 0 &&
      say('Left out, since they opted out or have no address: {0}', [formatCount(audience.leftOut, lang)]),
  ];
  const rows: [StepId, label: string, value: string][] = [
    ['audience', say('Audience'), [source, people].flat().filter(Boolean).join('\n')],
    ['message', say('Message'), messageSummary(form, templates, speech)],
    isWhatsApp(form) ? ['reply', say('After a reply'), reply] : ['message', say('Sending from'), sender],
    ['timing', say('Timing'), timingSummary(form, speech)],
  ];
  const chosen = selectedSenderIds(form);
  return (
    <>
      <div>
        <strong>{say('One last look')}</strong>
        <p className="muted">{say('You can return to any step and change the details.')}</p>
      </div>
      <ul className="web-rows">
        {rows.map(([step, label, value]) => (
          <li key={label}>
            <span className="web-row">
              <span className="set-text">
                <small className="muted" data-row-name="">
                  {label}
                </small>
                <span className="cmp-lines">{value ? <UserText text={value} /> : '—'}</span>
              </span>
            </span>
            <button
              type="button"
              className="ghost"
              aria-label={say('Change {0}', [label])}
              onClick={() => goTo(step)}
            >
              {say('Change')}
            </button>
          </li>
        ))}
      </ul>
      {conditions && (
        <p className="muted">
          <UserText text={conditions} />
        </p>
      )}
      {isWhatsApp(form) && chosen.length > 0 && (
        <p>
          {say('Sending numbers: {0}', [
            joined(
              ...senders.filter(({ id }) => chosen.includes(id)).map(({ phone }) => `\u2066${phone}\u2069`),
            ),
          ])}
        </p>
      )}
      <p className="muted">
        {form.send_strategy === 'immediate'
          ? say('Confirming starts the campaign for the selected audience.')
          : ['scheduled', 'sequence'].includes(form.send_strategy)
            ? say(
                'The audience is checked again at each send. New matching contacts are included; unsubscribed contacts are excluded.',
              )
            : say(
                'Recipients are selected at confirmation. Messages are delivered gradually within the send window.',
              )}
      </p>
      {isWhatsApp(form) && <CampaignTestSend {...{ api, senders, templates, disabled }} value={form} />}
    </>
  );
}
