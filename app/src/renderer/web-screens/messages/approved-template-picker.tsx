import './messages.css';
import { Field, TextInput } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { CompactSelect } from './compact-select.tsx';
import type { MessageForm, MessageProps } from './message-form.ts';
import {
  approvedOfficialTemplates,
  chosenTemplate,
  languageDisplayName,
  templateDisplayName,
  valuesOf,
  type MessageTemplate,
} from './templates.ts';
import { WhatsAppPreview } from './whatsapp-preview.tsx';

interface Props<Form extends MessageForm> extends MessageProps<Form> {
  templates: MessageTemplate[];
  showPreview?: boolean;
}

const distinct = (texts: string[]) => [...new Set(texts)];

/** Chooses a message that WhatsApp has approved, and its language, and fills in its values. */
export function ApprovedTemplatePicker<Form extends MessageForm>(props: Props<Form>) {
  const { value, onChange, templates, showPreview = true } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const offered = approvedOfficialTemplates(templates);
  const chosen = chosenTemplate(templates, value);
  const { template_name: name = '', template_language: language = '', header_media_url = '' } = value;
  const change = (changes: MessageForm) => onChange({ ...value, ...changes });

  const bestOf = (wanted: string) => {
    const all = offered.filter((one) => one.name === wanted);
    return all.find((one) => one.language === language) ?? all[0];
  };
  const names = distinct(offered.map((one) => one.name));
  const languages = distinct([
    ...offered.filter((one) => !name || one.name === name).map((one) => one.language),
    language || (lang === 'he' ? 'he' : 'en'),
  ]);
  const filled = valuesOf(value, chosen);

  return (
    <div className="msg-editor">
      <CompactSelect
        label={say('Approved message')}
        value={name}
        options={[
          { value: '', label: say('Choose from your templates') },
          ...(name && !names.includes(name) ? [{ value: name, label: name }] : []),
          ...names.map((one) => ({ value: one, label: templateDisplayName(bestOf(one)!, speech) })),
        ]}
        onChange={(next) =>
          change({
            template_name: next,
            template_language: bestOf(next)?.language ?? language,
            template_params: [],
          })
        }
      />
      <CompactSelect
        label={say('Message language')}
        value={language || languages.at(-1)!}
        options={languages.map((code) => ({ value: code, label: languageDisplayName(code, lang) }))}
        onChange={(next) => change({ template_language: next })}
      />
      {!offered.length && (
        <p className="ns-faint">
          {say('Select a sender to load its approved messages. Refresh templates after connecting.')}
        </p>
      )}
      {filled.map((text, at) => (
        <Field key={at} label={`${say('Personalized value')} ${at + 1}`}>
          <TextInput
            placeholder={say('Text or {{first_name}} for the first name')}
            value={text}
            onChange={(typed) => change({ template_params: filled.with(at, typed) })}
          />
        </Field>
      ))}
      <details className="msg-more">
        <summary>{say('Image and more options')}</summary>
        <Field label={say('Message image URL')}>
          <TextInput
            type="url"
            dir="ltr"
            value={header_media_url}
            onChange={(url) => change({ header_media_url: url })}
          />
        </Field>
        <button type="button" onClick={() => change({ template_params: [...filled, ''] })}>
          {say('Add personalized value')}
        </button>
      </details>
      {showPreview && <WhatsAppPreview template={chosen} params={filled} mediaUrl={header_media_url} />}
    </div>
  );
}
