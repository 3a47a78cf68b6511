import './messages.css';
import { useMemo, useRef, useState } from 'react';
import {
  deferredFeature,
  Field,
  Options,
  Segments,
  TextInput,
  useConfirmDialog,
  useCopyOf,
  useOneAction,
  useWorkingCopy,
} from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { fitsDesignEditor, imageParagraph } from './design-html.ts';
import { EmailTemplateLibrary } from './email-designs.tsx';
import type { EmailOptions, MessageForm, MessageProps } from './message-form.ts';
import type { MessageApi } from './requests.ts';
import { languageDisplayName } from './templates.ts';

const DesignEditor = deferredFeature(
  () => import('./design-editor.tsx'),
  undefined,
  (say) => say('Loading editor…'),
);

/** The languages offered for an email, besides the owner's own. The list doesn't depend on the languages of the app. */
const LANGUAGES = 'he en ar fr es de ru pt it zh ja hi fa ur'.split(' ');

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  /** If missing, there are no saved designs and no test send. */
  api?: MessageApi;
}

export function EmailContentEditor<Form extends MessageForm>({ value, onChange, api }: Props<Form>) {
  const { say, lang } = useI18n();
  const confirmDialog = useConfirmDialog();
  const { subject = '', body_html = '', body_text = '', email_options: options = {} } = value;
  const change = (changes: MessageForm) => onChange({ ...value, ...changes });
  const setOptions = (changes: EmailOptions) => change({ email_options: { ...options, ...changes } });

  // how the owner wants to edit the email; undefined until they choose, and after they have opened a saved design
  const [mode, setMode] = useState<'design' | 'html' | 'design whatever it holds'>();
  const written = useRef('');
  const fits = useMemo(() => body_html === written.current || fitsDesignEditor(body_html), [body_html]);
  const isDesign = mode === 'design whatever it holds' || (mode !== 'html' && fits);

  async function showDesign() {
    const isMeant =
      fits ||
      (await confirmDialog({
        title: say('Switch to the design editor?'),
        message: say(
          'This message has tables, styles or other parts that the design editor can’t hold. They’re lost with your first change there.',
        ),
        confirmLabel: say('Switch to design'),
        cancelLabel: say('Keep HTML'),
        dedupeKey: 'email-design',
      }));
    if (isMeant) setMode(fits ? 'design' : 'design whatever it holds');
  }

  const language = options.language || lang;
  const languages = [...new Set([lang, language, ...LANGUAGES])];
  return (
    <div className="msg-editor">
      {api && (
        <EmailTemplateLibrary
          api={api}
          value={value}
          onApply={(content) => {
            setMode(undefined);
            change(content);
          }}
        />
      )}
      <Field label={say('Subject')}>
        <TextInput maxLength={500} value={subject} onChange={(text) => change({ subject: text })} />
      </Field>
      <Field label={say('Inbox preview text')}>
        <TextInput
          maxLength={250}
          placeholder={say('A short sentence shown beside the subject')}
          value={options.preheader ?? ''}
          onChange={(preheader) => setOptions({ preheader })}
        />
      </Field>
      <div className="web-toolbar">
        <Segments
          label={say('Editor mode')}
          names={{ design: say('Design'), html: say('HTML') }}
          value={isDesign ? 'design' : 'html'}
          onChange={(next) => (next === 'design' ? showDesign() : setMode(next))}
        />
        <label className="web-inline">
          {say('Message language')}
          <select value={language} onChange={({ target }) => setOptions({ language: target.value })}>
            <Options of={languages.map((code) => [code, languageDisplayName(code, lang)])} />
          </select>
        </label>
      </div>
      {isDesign ? (
        <DesignEditor
          html={body_html}
          onEdit={(html, text) => {
            written.current = html;
            change({ body_html: html, body_text: text });
          }}
        />
      ) : (
        <Field label={say('HTML')}>
          <textarea
            rows={14}
            dir="ltr"
            className="msg-code"
            spellCheck={false}
            value={body_html}
            onChange={({ target }) => {
              setMode('html');
              change({ body_html: target.value, body_text: '' });
            }}
          />
        </Field>
      )}
      <AddImage onInsert={(paragraph) => change({ body_html: body_html + paragraph })} />
      <p className="ns-faint">
        {say(
          'Personalize with {{first_name}}, {{full_name}}, {{email}} or a custom field. An unsubscribe link is added automatically.',
        )}
      </p>
      <details className="msg-more">
        <summary>{say('Plain-text alternative')}</summary>
        <textarea
          rows={5}
          dir="auto"
          aria-label={say('Plain-text alternative')}
          placeholder={say('Generated from the design when empty')}
          value={body_text}
          onChange={({ target }) => change({ body_text: target.value })}
        />
      </details>
      {api && <TestSend value={value} api={api} />}
    </div>
  );
}

function AddImage({ onInsert }: { onInsert(html: string): void }) {
  const { say } = useI18n();
  const image = useWorkingCopy(useCopyOf()('image'), () => ({ url: '', description: '' }));
  const { url, description } = image.value;
  return (
    <details className="msg-more">
      <summary>{say('Add an image')}</summary>
      <div className="web-grid">
        <Field label={say('Image URL')}>
          <TextInput
            type="url"
            dir="ltr"
            placeholder="https://…"
            value={url}
            onChange={(text) => image.set({ url: text })}
          />
        </Field>
        <Field label={say('Image description')}>
          <TextInput value={description} onChange={(text) => image.set({ description: text })} />
        </Field>
      </div>
      <button
        type="button"
        disabled={!/^https:\/\//i.test(url)}
        onClick={() => {
          onInsert(imageParagraph(url, description));
          image.discard();
        }}
      >
        {say('Insert image')}
      </button>
    </details>
  );
}

/** Sends a test to the owner. The same content keeps its request id, so that it arrives only once. */
function TestSend({ value, api }: { value: MessageForm; api: MessageApi }) {
  const { say } = useI18n();
  const { busy, notice, error, run } = useOneAction();
  const request = useRef({ id: '', content: '' });
  const { subject = '', body_html = '', app_id = '', email_options = {} } = value;

  const send = () =>
    run(async () => {
      const body = { app_id, subject, body_html, email_options };
      const content = JSON.stringify(body);
      if (request.current.content !== content) request.current = { id: crypto.randomUUID(), content };
      const { status, to } = await api.sendTestEmail({ request_id: request.current.id, ...body });
      return status === 'suppressed'
        ? say('The test address is suppressed. No message was sent.')
        : say('Test queued for {0}', [to]);
    });
  return (
    <div className="ns-row">
      <button type="button" disabled={busy || !subject || !body_html} onClick={send}>
        {say('Send a test to me')}
      </button>
      <span role="status">{notice || error}</span>
    </div>
  );
}
