import { messageOf } from '../../../../shared/error-mark.ts';
import { route } from '../../../../shared/platform-path.ts';
import { useRef, useState } from 'react';
import { Link } from 'react-router';
import { Failure, Field, isApproved, Options, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useEvery, useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';

const MOST_LETTERS = 4096;
const ASKED_EVERY_MS = 60_000;

interface Props {
  conversationKey: string;
  phone: string;
  /** Whether the customer has unsubscribed in this conversation. */
  hasUnsubscribed: boolean;
  /** Called when the owner types a reply, since this conversation then has to stay open. */
  onTyping(): void;
  /** Called when a message or flow was sent, or may have been. */
  onRefresh(): void;
}

/** The form for replies. It needs a `key` for each conversation, so that no text reaches another customer. */
export function ConversationActions(props: Props) {
  const { conversationKey: key, phone, hasUnsubscribed, onTyping, onRefresh } = props;
  const { say } = useI18n();
  const { api } = useAudience();
  const consent = useRead(`${phone} ${hasUnsubscribed}`, () => api.hasOptedOut(phone));
  const isOut = consent.data === true;
  const availability = useRead(key, () => api.canReply(key));
  useEvery(ASKED_EVERY_MS, () => availability.reload({ quiet: true }));
  const canReply = availability.error === undefined ? availability.data : undefined;
  /** The empty form. `message` is the id of `text`, kept even after a restart, so that the text isn't sent twice. */
  const noAnswer = { text: '', flow: '', message: '' };
  const copy = useWorkingCopy(
    useScreen().copyOf('conversation', key, route`/api/audience/whatsapp/conversation-actions?key=${key}`),
    () => noAnswer,
  );
  const { text, flow, message } = copy.value;
  const [isPicking, setPicking] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const { busy, notice, error, run } = useOneAction(undefined, box);
  const work = (step: () => Promise<string>) => run(() => copy.send(step).finally(onRefresh));

  const send = () =>
    work(async () => {
      const status = await api.reply(key, text.trim(), message);
      if (status === 'failed') throw new Error(say('Sending failed. Check the message details.'));
      if (status !== 'sent') return say('Sending is not confirmed yet. Do not resend to avoid duplicates.');
      copy.saved({ text, flow, message }, { ...noAnswer, flow });
      return say('Message sent. Delivery status is tracked separately.');
    });
  const startFlow = (id: string) =>
    work(async () => {
      await api.startFlow(key, id);
      copy.set({ flow: '' });
      setPicking(false);
      return say('Flow started for this contact only.');
    });

  const state =
    canReply === undefined
      ? availability.error === undefined
        ? say('Checking reply availability…')
        : say('Reply availability could not be checked')
      : canReply
        ? say('Reply window open · reply here')
        : isOut
          ? say('Reply window closed')
          : say('Reply window closed · use a Flow with an approved template');
  return (
    <div ref={box} className="aud-actions">
      <p className="ns-faint" role="status">
        {state}
      </p>
      {isOut && (
        <p className="muted">
          {say('This contact opted out of WhatsApp messages. You can answer them, but not send a Flow.')}
        </p>
      )}
      {notice && (
        <p className="muted" role="status">
          {notice}
        </p>
      )}
      <Failure>{error}</Failure>
      {availability.error !== undefined && (
        <p className="failure" role="alert">
          {messageOf(availability.error)}
          {' · '}
          <Link to="/audiences/settings">{say('Check the connection in settings')}</Link>
        </p>
      )}
      {isPicking ? (
        <FlowPicker
          busy={busy}
          id={flow}
          onChoose={(id) => copy.set({ flow: id })}
          onStart={startFlow}
          onCancel={() => {
            copy.set({ flow: '' });
            setPicking(false);
          }}
        />
      ) : (
        <form
          onSubmit={(event) => {
            event.preventDefault();
            void send();
          }}
        >
          <textarea
            dir="auto"
            rows={2}
            maxLength={MOST_LETTERS}
            aria-label={say('Message to contact')}
            placeholder={say('Write a message…')}
            disabled={busy || !canReply}
            value={text}
            onChange={({ target }) => {
              copy.set({ text: target.value, message: target.value && crypto.randomUUID() });
              onTyping();
            }}
          />
          <button
            type="button"
            disabled={busy || canReply === undefined || isOut}
            onClick={() => setPicking(true)}
          >
            {say('Send Flow')}
          </button>
          <button type="submit" className="primary" disabled={busy || !canReply || !text.trim()}>
            {say('Send')}
          </button>
        </form>
      )}
    </div>
  );
}

interface PickerProps {
  busy: boolean;
  /** The chosen flow's id. */
  id: string;
  onChoose(id: string): void;
  onStart(id: string): unknown;
  onCancel(): void;
}

function FlowPicker({ busy, id, onChoose, onStart, onCancel }: PickerProps) {
  const { say } = useI18n();
  const { api } = useAudience();
  const flows = useRead('flows', async () => (await api.workflows()).filter(isApproved));
  return (
    <div className="aud-flow">
      <Field label={say('Choose a Flow')}>
        <select autoFocus value={id} onChange={({ target }) => onChoose(target.value)}>
          <option value="">{say('Select an approved workflow')}</option>
          <Options of={flows.data?.map((flow) => [flow.id, flow.name])} />
        </select>
      </Field>
      <p className="ns-faint">{say('Sends from this conversation’s number to this contact only.')}</p>
      <Failure>{flows.error !== undefined && messageOf(flows.error)}</Failure>
      {flows.data?.length === 0 && <p className="muted">{say('No approved workflows available.')}</p>}
      <div className="ns-row ns-end">
        <button type="button" disabled={busy} onClick={onCancel}>
          {say('Cancel')}
        </button>
        <button type="button" className="primary" disabled={busy || !id} onClick={() => onStart(id)}>
          {say('Start Flow for contact')}
        </button>
      </div>
    </div>
  );
}
