import { memo, useState } from 'react';
import { Failure, formatCount, Ltr, UserText } from '../kit/index.ts';
import { chosenTemplate } from '../messages/templates.ts';
import { MessageContentEditor } from '../messages/message-content-editor.tsx';
import { selectedSenderIds } from '../messages/message-form.ts';
import type { MessageAuthoringOptions } from '../messages/new-whatsapp-message.tsx';
import type { MessageApi } from '../messages/requests.ts';
import { describeStepOffset, formatUtcStamp } from '../messages/send-times.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import { whatsappAccountName, type WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { templateToDraft } from '../messages/whatsapp-draft.ts';
import { useI18n } from '../runtime/index.ts';
import { isWhatsApp, type CampaignForm, type CampaignStep } from './campaign-form.ts';
import { CampaignMessagePreview } from './message-preview.tsx';
import { leavingSummary, zoneName } from './summaries.ts';
import type { AudienceCount } from './use-audience-count.ts';

interface Props {
  api: MessageApi;
  form: CampaignForm;
  onChange(form: CampaignForm): void;
  onDefaultSender(form: CampaignForm): void;
  templates: MessageTemplate[];
  senders: WhatsAppNumber[];
  audience: AudienceCount;
  source: string;
  conditions: string;
  reply: string;
  isEditing: boolean;
  onEditingChange(isEditing: boolean): void;
  authoring: MessageAuthoringOptions;
  disabled: boolean;
}

/** The whole campaign beside its fields: recipients, message, sender, schedule, and what follows a reply. */
export function CampaignPreviewPanel(props: Props) {
  const { api, form, templates, senders, audience, source, conditions, reply } = props;
  const { isEditing, onEditingChange, disabled } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const chosen = selectedSenderIds(form)
    .map((id) => senders.find((one) => one.id === id))
    .filter((one) => !!one);
  const [only] = chosen;
  const senderName =
    chosen.length === 1 && only ? only.verified_name || whatsappAccountName(only, speech) : '';
  const isLater = ['scheduled', 'sequence'].includes(form.send_strategy);

  return (
    <aside className={`cmp-preview ${isEditing ? 'is-editing' : ''}`} aria-label={say('Campaign preview')}>
      <h3>{say('Campaign preview')}</h3>
      <section>
        <h4>{say('Recipients')}</h4>
        {source && (
          <p role="status">
            <strong>
              {audience.isLoading ? '…' : audience.error ? '—' : formatCount(audience.count, lang)}
            </strong>{' '}
            {say('matching now')}
          </p>
        )}
        {source && !audience.isLoading && audience.leftOut > 0 && (
          <p className="muted">
            {say('Left out, since they opted out or have no address: {0}', [
              formatCount(audience.leftOut, lang),
            ])}
          </p>
        )}
        <p>{source ? <UserText text={source} /> : say('No audience selected yet')}</p>
        {conditions && (
          <p className="muted">
            <UserText text={conditions} />
          </p>
        )}
        <Failure>{audience.error}</Failure>
        {source && (
          <p className="ns-faint">
            {isLater
              ? say('Recipients update from these filters at send time.')
              : say('Recipients are selected from these filters at confirmation.')}
          </p>
        )}
      </section>
      <section>
        <div className="ns-row">
          <h4 className="ns-grow">{say('Message')}</h4>
          {form.channel && (
            <span className="ns-end">
              <button
                type="button"
                className="ghost"
                disabled={disabled}
                onClick={() => onEditingChange(!isEditing)}
              >
                {isEditing ? say('Done editing message') : say('Edit message here')}
              </button>
            </span>
          )}
        </div>
        {!form.channel ? (
          <p className="muted">{say('Choose WhatsApp, email or SMS in Delivery to write your message.')}</p>
        ) : isEditing ? (
          <EditedHere {...props} />
        ) : (
          <Message {...{ api, templates, senderName }} value={form} />
        )}
      </section>
      {isWhatsApp(form) && (
        <section>
          <h4>{say('Sending from')}</h4>
          {chosen.map((one) => (
            <p key={one.id}>
              <UserText text={whatsappAccountName(one, speech)} /> <Ltr text={one.phone} />
            </p>
          ))}
          {!chosen.length && <p className="muted">{say('No number selected yet')}</p>}
        </section>
      )}
      <section>
        <h4>{say('Schedule')}</h4>
        <Schedule {...{ api, form, templates, senderName }} />
      </section>
      {isWhatsApp(form) && (
        <section>
          <h4>{say('After a reply')}</h4>
          <p>{reply ? <UserText text={reply} /> : say('Continuation not configured yet')}</p>
        </section>
      )}
    </aside>
  );
}

/** Memoized, so that it's redrawn only when the message itself changes. */
const Message = memo(
  CampaignMessagePreview,
  (before, after) =>
    before.api === after.api &&
    before.templates === after.templates &&
    before.senderName === after.senderName &&
    SHOWN.every((key) => before.value[key] === after.value[key]),
);

const SHOWN = [
  ...(['channel', 'subject', 'body_html', 'body_text', 'email_options', 'sms_options'] as const),
  ...(['template_name', 'template_language', 'template_params', 'header_media_url'] as const),
  ...(['message_source', 'new_message'] as const),
] as const;

function EditedHere({ form, onChange, onDefaultSender, templates, authoring, disabled }: Props) {
  const { say } = useI18n();
  const template =
    isWhatsApp(form) && form.message_source !== 'new' ? chosenTemplate(templates, form) : undefined;
  return (
    <fieldset disabled={disabled} className="msg-fields">
      {template && (
        <p className="ns-faint">
          {say(
            'Changing text or buttons creates a new version requiring WhatsApp approval. The original stays in your library.',
          )}{' '}
          <button
            type="button"
            onClick={() =>
              onChange({
                ...form,
                message_source: 'new',
                new_message: templateToDraft(template, form.header_media_url),
              })
            }
          >
            {say('Edit text and buttons')}
          </button>
        </p>
      )}
      <MessageContentEditor
        inline
        showPreview={false}
        value={form}
        onChange={onChange}
        onDefaultSender={onDefaultSender}
        templates={templates}
        messageAuthoring={authoring}
      />
    </fieldset>
  );
}

interface ScheduleProps {
  api: MessageApi;
  form: CampaignForm;
  templates: MessageTemplate[];
  senderName: string;
}

function Schedule({ api, form, templates, senderName }: ScheduleProps) {
  const speech = useI18n();
  const { say, lang } = speech;
  const { send_strategy, reference_at, sequence_steps: steps = [], spread_hours } = form;
  if (!send_strategy || send_strategy === 'immediate')
    return <p>{say('Immediately after final confirmation')}</p>;
  const zone = <p className="ns-faint">{zoneName(form.send_window_timezone)}</p>;
  const dateOf = (stamp = '') => (stamp ? formatUtcStamp(stamp, lang) : say('Date not set'));
  if (send_strategy !== 'sequence')
    return (
      <>
        <p className="cmp-lines">{leavingSummary(form, speech)}</p>
        {send_strategy === 'spread' && (
          <p>{say('Gradual delivery · {0} hours', [String(spread_hours ?? '')])}</p>
        )}
      </>
    );
  return (
    <>
      {reference_at && <p>{say('Reference date: {0}', [dateOf(reference_at)])}</p>}
      {steps.length ? (
        <ol className="cmp-sends">
          {steps.map((step, at) => (
            <li key={at}>
              <strong data-row-name="">
                {step.name ? <UserText text={step.name} /> : say('Send {0}', [at + 1])}
              </strong>
              <span>
                {step.timing === 'relative'
                  ? describeStepOffset(step.offset_minutes ?? 60, speech)
                  : dateOf(step.send_at)}
              </span>
              <OwnMessage {...{ api, form, step, templates, senderName }} />
            </li>
          ))}
        </ol>
      ) : (
        <p>{say('No dates added yet')}</p>
      )}
      {zone}
    </>
  );
}

function OwnMessage({ form, step, ...others }: ScheduleProps & { step: CampaignStep }) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  if (!Object.keys(step.content ?? {}).length) return <span className="ns-faint">{say('Main message')}</span>;
  return (
    <details className="msg-more" onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>{say('Message for this send')}</summary>
      {isOpen && <CampaignMessagePreview {...others} value={{ ...form, ...step.content }} />}
    </details>
  );
}
