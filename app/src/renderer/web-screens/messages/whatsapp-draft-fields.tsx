import './messages.css';
import { Field, TextInput } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import { CompactSelect } from './compact-select.tsx';
import type { TemplateButton } from './templates.ts';
import { isMediaFormat, type WhatsAppMessageDraft } from './whatsapp-draft.ts';

interface Props {
  draft: WhatsAppMessageDraft;
  update(changes: Partial<WhatsAppMessageDraft>): void;
}

export function WhatsAppDraftFields({ draft, update }: Props) {
  const { say } = useI18n();
  const { body_text, header_format = 'TEXT', header_text, header_url = '', footer_text, buttons } = draft;
  const formats = { TEXT: say('Text'), IMAGE: say('Image'), VIDEO: say('Video'), DOCUMENT: say('Document') };
  const options = Object.entries({
    ...(!Object.hasOwn(formats, header_format) && { [header_format]: header_format }),
    ...formats,
  });

  return (
    <>
      <Field label={say('Write your message')}>
        <textarea
          rows={7}
          maxLength={1024}
          dir="auto"
          value={body_text}
          onChange={({ target }) => update({ body_text: target.value })}
        />
      </Field>
      <p className="ns-faint">
        <bdi>{body_text.length}</bdi> / 1024 · {say('Use *bold*, line breaks and links.')}
      </p>
      <details className="msg-more">
        <summary>{say('Header, media and footer')}</summary>
        <CompactSelect
          label={say('Header type')}
          value={header_format}
          options={options.map(([value, label]) => ({ value, label }))}
          onChange={(format) => update({ header_format: format })}
        />
        {isMediaFormat(header_format) ? (
          <>
            <Field label={say('Media URL')}>
              <TextInput
                type="url"
                dir="ltr"
                value={header_url}
                onChange={(url) => update({ header_url: url })}
              />
            </Field>
            <p className="ns-faint">
              {say('A file accessible over HTTPS. Media approval is checked with the message.')}
            </p>
          </>
        ) : (
          <Field label={say('Header (optional)')}>
            <TextInput
              maxLength={60}
              value={header_text}
              onChange={(text) => update({ header_text: text })}
            />
          </Field>
        )}
        <Field label={say('Footer (optional)')}>
          <TextInput maxLength={60} value={footer_text} onChange={(text) => update({ footer_text: text })} />
        </Field>
      </details>
      {buttons.map((button, at) => (
        <ButtonFields
          key={at}
          button={button}
          number={at + 1}
          onChange={(next) => update({ buttons: buttons.with(at, next) })}
          onRemove={() => update({ buttons: buttons.toSpliced(at, 1) })}
          onMoveUp={() => update({ buttons: buttons.toSpliced(at - 1, 2, button, buttons[at - 1]!) })}
        />
      ))}
      <button
        type="button"
        onClick={() => update({ buttons: [...buttons, { type: 'QUICK_REPLY', text: '' }] })}
      >
        {say('Add button')}
      </button>
    </>
  );
}

interface ButtonProps {
  button: TemplateButton;
  /** The button's position, from 1. */
  number: number;
  onChange(button: TemplateButton): void;
  onRemove(): void;
  onMoveUp(): void;
}

function ButtonFields({ button, number, onChange, onRemove, onMoveUp }: ButtonProps) {
  const { say } = useI18n();
  const types: Record<string, string> = {
    QUICK_REPLY: say('Quick reply'),
    URL: say('Open link'),
    PHONE_NUMBER: say('Phone call'),
    COPY_CODE: say('Copy code'),
  };
  const { type, text = '', url = '', phone_number = '', example } = button;
  return (
    <fieldset className="msg-fields msg-group">
      <legend>
        {say('Button')} {number}
      </legend>
      <CompactSelect
        label={say('Button type')}
        value={type}
        options={Object.entries({ ...types, ...(!types[type] && { [type]: type }) }).map(
          ([value, label]) => ({
            value,
            label,
          }),
        )}
        onChange={(next) => onChange({ type: next, text })}
      />
      {type !== 'COPY_CODE' && (
        <Field label={say('Button label')}>
          <TextInput maxLength={25} value={text} onChange={(next) => onChange({ ...button, text: next })} />
        </Field>
      )}
      {type === 'URL' && (
        <Field label={say('Button destination')}>
          <TextInput
            type="url"
            dir="ltr"
            value={url}
            onChange={(next) => onChange({ ...button, url: next })}
          />
        </Field>
      )}
      {type === 'PHONE_NUMBER' && (
        <Field label={say('Phone number')}>
          <TextInput
            type="tel"
            dir="ltr"
            value={phone_number}
            onChange={(next) => onChange({ ...button, phone_number: next })}
          />
        </Field>
      )}
      {type === 'COPY_CODE' && (
        <Field label={say('Code to copy')}>
          <TextInput
            maxLength={15}
            value={typeof example === 'string' ? example : ''}
            onChange={(next) => onChange({ ...button, example: next })}
          />
        </Field>
      )}
      <div className="ns-row">
        <button type="button" className="ghost" disabled={number === 1} onClick={onMoveUp}>
          {say('Move up')}
        </button>
        <button type="button" className="ghost" onClick={onRemove}>
          {say('Remove button')}
        </button>
      </div>
    </fieldset>
  );
}
