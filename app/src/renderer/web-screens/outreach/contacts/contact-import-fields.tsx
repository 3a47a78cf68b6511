import { Field, Segments, TextInput, UserText } from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import type { ContactImportForm } from './contact-import.ts';

interface Props {
  value: ContactImportForm;
  onChange(form: ContactImportForm): void;
  disabled?: boolean;
}

/** Adds contacts from a file, a pasted table or typed fields. Switching between them keeps what was entered. */
export function ContactImportFields({ value, onChange, disabled }: Props) {
  const { say } = useI18n();
  const { chooseFiles } = useScreen();
  const set = (change: Partial<ContactImportForm>) => onChange({ ...value, ...change });
  const { mode } = value;
  async function choose() {
    const [file] = await chooseFiles({ accept: '.csv,.tsv,.txt,.xlsx,.xlsm' });
    if (file) set({ file });
  }
  const modes = {
    file: say('Excel or CSV file'),
    paste: say('Paste a table or text'),
    manual: say('Add manually'),
  };
  return (
    <fieldset className="aud-fields" disabled={disabled}>
      <legend>{say('How would you like to add contacts?')}</legend>
      <Segments names={modes} value={mode} onChange={(chosen) => set({ mode: chosen })} />
      {mode === 'file' && (
        <div className="ns-row">
          <button type="button" onClick={choose}>
            {say('Choose a file')}
          </button>
          {value.file && <UserText text={value.file.name} />}
        </div>
      )}
      {mode === 'paste' && (
        <Field label={say('Contacts to add')}>
          <textarea
            dir="auto"
            rows={5}
            placeholder={'name,phone,email\nDana,+972501234567,dana@example.com'}
            value={value.raw}
            onChange={({ target }) => set({ raw: target.value })}
          />
        </Field>
      )}
      {mode === 'manual' ? (
        <div className="web-grid">
          <Field label={say('Contact name')}>
            <TextInput value={value.full_name} onChange={(full_name) => set({ full_name })} />
          </Field>
          <Field label={say('Phone with country code')}>
            <TextInput type="tel" dir="ltr" value={value.phone} onChange={(phone) => set({ phone })} />
          </Field>
          <Field label={say('Email address')}>
            <TextInput type="email" dir="ltr" value={value.email} onChange={(email) => set({ email })} />
          </Field>
        </div>
      ) : (
        <p className="ns-faint">
          {say(
            'Column headings: name, phone (including country code), email. One phone or email per line also works. Not all columns are required.',
          )}
        </p>
      )}
    </fieldset>
  );
}
