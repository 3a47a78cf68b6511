import { asText } from '../../../screens/host/index.ts';
import { Field, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { Data, JourneyNode } from '../model/graph.ts';
import {
  completeLink,
  isImageMessage,
  LINK_LENGTH,
  MOST_BUTTONS,
  socialButtons,
  textLimit,
  TITLE_LENGTH,
  type SocialButton,
} from '../model/social.ts';
import { Select, TextArea } from './fields.tsx';

interface Props {
  node: JourneyNode;
  onChange(patch: Data): void;
}

/** The settings of steps on Instagram and Facebook. */
export function SocialNodeFields({ node, onChange }: Props) {
  const { say } = useI18n();
  const { type, data } = node;
  if (type === 'social_message') return <SocialMessageFields node={node} onChange={onChange} />;
  if (type === 'social_follow')
    return (
      <p className="ns-faint">
        {say(
          'Works on Instagram, after the person wrote or tapped a button. Connect a "Not following" branch and an "Otherwise" branch for the rest.',
        )}
      </p>
    );
  if (type !== 'contact_detail') return null;
  return (
    <>
      <Select
        label={say('What to save from the reply')}
        value={asText(data.detail) || 'email'}
        options={[
          ['email', say('Email')],
          ['phone', say('Phone')],
        ]}
        onChange={(detail) => onChange({ detail })}
      />
      {data.detail === 'phone' && (
        <Field label={say('Country code for a local number')}>
          <TextInput
            dir="ltr"
            className="web-ltr"
            inputMode="numeric"
            value={asText(data.country_code)}
            onChange={(code) => onChange({ country_code: code.replace(/\D/g, '').slice(0, 3) })}
          />
        </Field>
      )}
      <p className="ns-faint">
        {say(
          'The detail is saved on the contact. Connect a "Saved" branch and a "Not found in the reply" branch.',
        )}
      </p>
    </>
  );
}

function SocialMessageFields({ node: { data }, onChange }: Props) {
  const { say } = useI18n();
  const isImage = isImageMessage(data);
  const body = asText(data.body);
  const buttons = socialButtons(data);
  const limit = textLimit(!!buttons.length);
  const setButtons = (next: SocialButton[]) => onChange({ buttons: next });
  const setButton = (at: number, change: Partial<SocialButton>) =>
    setButtons(buttons.with(at, { ...buttons[at]!, ...change }));
  const link = (label: string, value: string, write: (url: string) => void, more = {}) => (
    <Field label={label}>
      <TextInput
        dir="ltr"
        type="url"
        placeholder="https://"
        {...more}
        value={value}
        onChange={(url) => write(url.trim())}
        onBlur={() => completeLink(value) !== value && write(completeLink(value))}
      />
    </Field>
  );
  return (
    <>
      <Select
        label={say('Message type')}
        value={isImage ? 'image' : 'text'}
        options={[
          ['text', say('Text and buttons')],
          ['image', say('Image')],
        ]}
        onChange={(kind) =>
          onChange(kind === 'image' ? { image_url: '', body: '', buttons: [] } : { image_url: undefined })
        }
      />
      {isImage ? (
        link(say('Image link'), asText(data.image_url), (image_url) => onChange({ image_url }))
      ) : (
        <>
          <TextArea
            label={say('Message')}
            rows={5}
            maxLength={limit}
            value={body}
            onChange={(text) => onChange({ body: text })}
          />
          <button
            type="button"
            className="ghost"
            onClick={() => onChange({ body: `${body}{{first_name}}`.slice(0, limit) })}
          >
            {say('Add the first name')}
          </button>
          <fieldset className="journey-buttons">
            <legend>{say('Buttons')}</legend>
            {buttons.map((button, at) => (
              <div key={at} className="journey-button">
                <select
                  aria-label={say('Button type')}
                  value={button.type}
                  onChange={({ target }) =>
                    setButtons(
                      buttons.with(
                        at,
                        target.value === 'url'
                          ? { ...button, type: 'url', url: button.url ?? '' }
                          : { type: 'reply', title: button.title },
                      ),
                    )
                  }
                >
                  <option value="reply">{say('Answer')}</option>
                  <option value="url">{say('Link')}</option>
                </select>
                <TextInput
                  aria-label={say('Button text')}
                  placeholder={say('Button text')}
                  maxLength={TITLE_LENGTH}
                  value={button.title}
                  onChange={(title) => setButton(at, { title })}
                />
                <button type="button" className="ghost" onClick={() => setButtons(buttons.toSpliced(at, 1))}>
                  {say('Remove the button')}
                </button>
                {button.type === 'url' &&
                  link(say('Link'), button.url ?? '', (url) => setButton(at, { url }), {
                    maxLength: LINK_LENGTH,
                  })}
              </div>
            ))}
            {buttons.length < MOST_BUTTONS && (
              <button type="button" onClick={() => setButtons([...buttons, { type: 'reply', title: '' }])}>
                {say('Add a button')}
              </button>
            )}
          </fieldset>
        </>
      )}
    </>
  );
}
