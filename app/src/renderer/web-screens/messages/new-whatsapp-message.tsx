import './messages.css';
import { useEffect, useRef, useState } from 'react';
import { Failure, UserText, useOneAction, type RunAction } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { CompactSelect } from './compact-select.tsx';
import type { MessageForm, MessageProps } from './message-form.ts';
import type { MessageApi } from './requests.ts';
import { templateLanguageOptions, type MessageTemplate } from './templates.ts';
import { groupNumbersByAccount, whatsappAccountName, type WhatsAppNumber } from './whatsapp-accounts.ts';
import { WhatsAppDraftFields } from './whatsapp-draft-fields.tsx';
import {
  checkEverywhere,
  chosenMessage,
  isApprovedEverywhere,
  maySubmit,
  newVersion,
  statusIn,
  submitEverywhere,
} from './whatsapp-approval.ts';
import {
  draftComponents,
  draftSubmissionBody,
  readWhatsAppDraft,
  type WhatsAppMessageDraft,
} from './whatsapp-draft.ts';
import { WhatsAppPreview } from './whatsapp-preview.tsx';

/** What a form provides if the owner may write new WhatsApp messages in it. */
export interface MessageAuthoringOptions {
  api: MessageApi;
  senders: WhatsAppNumber[];
  /** The ids of the chosen WhatsApp numbers. */
  senderIds: string[];
  /** Called when the owner uses a new message that WhatsApp has approved for every chosen account. */
  onTemplateCreated?(template: MessageTemplate): void;
  /** Called while the platform works on a new message, so that the form around the editor disables its own actions. */
  onBusyChange?(isBusy: boolean): void;
  showPreview?: boolean;
}

interface Props<Form extends MessageForm> extends MessageProps<Form>, MessageAuthoringOptions {
  /** Shows the fields within the phone of the preview. */
  inline?: boolean;
}

/** Writes a new message, has it approved by WhatsApp in every chosen account, and uses it. */
export function NewWhatsAppMessage<Form extends MessageForm>(props: Props<Form>) {
  const { say } = useI18n();
  const draft = readWhatsAppDraft(props.value.new_message, props.value.template_language);
  if (draft) return <Panel {...props} draft={draft} />;
  return (
    <Failure>
      {say(
        'This draft has an invalid message structure. Ask the agent to prepare the message again in this draft. The original content is unchanged.',
      )}
    </Failure>
  );
}

function Panel<Form extends MessageForm>(props: Props<Form> & { draft: WhatsAppMessageDraft }) {
  const { draft, api, senders, senderIds, onTemplateCreated, showPreview = true, inline = false } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const panel = useRef<HTMLElement>(null);
  const { busy, error, setError, notice, forget, run } = useOneAction(
    () => say('Could not complete this action. Your text is still here; please try again.'),
    panel,
  );
  const [errors, setErrors] = useState<string[]>([]);

  // the newest props, because the parent may have changed other fields while the platform was at work
  const latest = useRef(props);
  useEffect(() => void (latest.current = props));
  const report = (next: WhatsAppMessageDraft, more: MessageForm = {}) =>
    latest.current.onChange({ ...latest.current.value, ...more, new_message: next });

  const accounts = groupNumbersByAccount(senders.filter(({ id }) => senderIds.includes(id)));
  const isReady = isApprovedEverywhere(draft, accounts);
  const words: Record<string, string> = {
    APPROVED: say('Approved for use'),
    PENDING: say('Awaiting Meta approval'),
    REJECTED: say('Rejected — edit and submit a new version'),
    NOT_FOUND: say('Not submitted to this business'),
    SUBMISSION_ERROR: say('Submission unconfirmed — please retry'),
    LOOKUP_ERROR: say('Could not check status — refresh again'),
    CHANGED: say('This business has different content — submit a new version'),
    PAUSED: say('Paused by Meta'),
    DISABLED: say('Disabled by Meta'),
  };

  const act: RunAction = (step) =>
    run(() => {
      setErrors([]);
      props.onBusyChange?.(true);
      return step().finally(() => latest.current.onBusyChange?.(false));
    });

  function edit(next: WhatsAppMessageDraft) {
    forget();
    report(next);
  }
  const update = (changes: Partial<WhatsAppMessageDraft>) => edit({ ...draft, ...changes });

  const saveDraft = () =>
    act(async () => {
      const local_id = await api.saveTemplateDraft(draftSubmissionBody(draft), draft.local_id);
      report({ ...draft, local_id });
      return say('Draft saved in your message library. It has not been submitted to WhatsApp.');
    });

  const submit = () =>
    act(async () => {
      const check = await api.checkTemplate(draftSubmissionBody(draft));
      if (!check.isValid) {
        setError(say('Message validation failed. Check the details before submitting.'));
        setErrors(check.errors);
        return;
      }
      report(await submitEverywhere(api, draft, accounts, check.components));
    });

  const use = () =>
    act(async () => {
      const { checked, first } = await checkEverywhere(api, draft, accounts);
      if (first && isApprovedEverywhere(checked, accounts)) {
        onTemplateCreated?.(first);
        return report(checked, chosenMessage(checked));
      }
      report(checked);
      setError(say('This message is not approved in every selected business yet. Check the statuses below.'));
    });

  const fields = (
    <fieldset className="msg-fields" disabled={busy || draft.attempted}>
      <CompactSelect
        label={say('New message language')}
        value={draft.language}
        disabled={busy || draft.attempted}
        options={templateLanguageOptions(lang, draft.language).map(({ code, label }) => ({
          value: code,
          label,
        }))}
        onChange={(language) => update({ language })}
      />
      <WhatsAppDraftFields draft={draft} update={update} />
    </fieldset>
  );

  return (
    <section className="msg-editor" ref={panel} aria-label={say('Write a new message')}>
      <p className="ns-faint">
        {say(
          'Write your message here. For an outbound campaign, submit it for WhatsApp approval before sending or scheduling. Free-form replies within 24 hours of a customer message belong in the inbox.',
        )}
      </p>
      {inline ? (
        <WhatsAppPreview compact editor={fields} />
      ) : (
        <div className="msg-beside">
          {fields}
          {showPreview && <WhatsAppPreview template={draftComponents(draft)} mediaUrl={draft.header_url} />}
        </div>
      )}
      <Failure>{error}</Failure>
      {!!errors.length && (
        <ul className="msg-problems">
          {errors.map((one) => (
            <li key={one} dir="auto">
              {one}
            </li>
          ))}
        </ul>
      )}
      {notice && <p role="status">{notice}</p>}
      {draft.attempted && (
        <p className="ns-faint">
          {say(
            'Accepted submissions are saved in your message library. Refresh approval status here. Submission does not send to your audience or automatically schedule a campaign.',
          )}
        </p>
      )}
      {accounts.length ? (
        <ul className="msg-approvals" aria-label={say('Approval by business')}>
          {accounts.map(([account, [first]]) => {
            const { status, reason } = statusIn(draft, account);
            return (
              <li key={account}>
                <strong>
                  <UserText text={whatsappAccountName(first!, speech)} />
                </strong>
                <span>{words[status] ?? say('Not yet available to send')}</span>
                {reason && <span dir="auto">{reason}</span>}
              </li>
            );
          })}
        </ul>
      ) : (
        <p className="ns-faint">{say('Start writing now. Choose a sender above to submit for approval.')}</p>
      )}
      <div className="ns-row">
        {!draft.attempted && (
          <button type="button" disabled={busy || !draft.body_text.trim()} onClick={saveDraft}>
            {say('Save draft')}
          </button>
        )}
        <button
          type="button"
          className={isReady ? undefined : 'primary'}
          disabled={busy || !maySubmit(draft, accounts)}
          onClick={submit}
        >
          {busy ? say('Working…') : say('Submit for WhatsApp approval')}
        </button>
        {draft.attempted && (
          <button
            type="button"
            disabled={busy || !accounts.length}
            onClick={() => act(async () => report((await checkEverywhere(api, draft, accounts)).checked))}
          >
            {say('Check approval status')}
          </button>
        )}
        {isReady && (
          <button type="button" className="primary" disabled={busy} onClick={use}>
            {say('Use this message')}
          </button>
        )}
        {draft.attempted && (
          <button type="button" disabled={busy} onClick={() => edit(newVersion(draft))}>
            {say('Edit a new version')}
          </button>
        )}
      </div>
    </section>
  );
}
