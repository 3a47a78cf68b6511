import { useRef, useState } from 'react';
import {
  BackButton,
  DetailRow,
  Field,
  formatTimeOrDash,
  Options,
  statusLabel,
  TextInput,
  ToneBadge,
  useFocusBack,
} from '../../kit/index.ts';
import {
  languageDisplayName,
  templateLanguageOptions,
  type TemplateButton,
  type TemplateValidation,
} from '../../messages/templates.ts';
import { WhatsAppPreview } from '../../messages/whatsapp-preview.tsx';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { useWords } from '../words.ts';
import {
  componentsOfDraft,
  parseTemplateButtons,
  templateStatus,
  type TemplateDraft,
  type TemplateItem,
} from './template-items.ts';

export type TemplateAction = 'validate' | 'save' | 'submit' | 'duplicate' | 'remove';

const categoriesIn = (say: Speech['say']): Record<string, string> => ({
  MARKETING: say('Marketing'),
  UTILITY: say('Service'),
  AUTHENTICATION: say('Sign-in codes'),
});

interface Props {
  startsWith: 'edit' | 'delete';
  draft: TemplateDraft;
  validation?: TemplateValidation;
  /** Undefined for a new template. */
  selected?: TemplateItem;
  isBusy: boolean;
  onChange(changes: Partial<TemplateDraft>): void;
  onAct(action: TemplateAction): unknown;
  /** Reads again whether WhatsApp has approved the template. */
  onRefresh(): unknown;
  onClose(): void;
}

export function TemplateEditor(props: Props) {
  const { draft, validation, selected, isBusy, onChange, onAct, onClose } = props;
  const { say, lang } = useI18n();
  const tx = useWords();
  const [isDeleting, setDeleting] = useState(props.startsWith === 'delete');
  const box = useRef<HTMLElement>(null);
  useFocusBack(isBusy, box);

  const isOfficial = selected?.source === 'official';
  const isReadOnly = selected?.source === 'email';
  const isLocked = isOfficial && ['PENDING', 'SUBMITTED'].includes(selected.status);
  const isHeld = isReadOnly || isLocked;
  const { name, language, category, header_text, body_text, footer_text, buttons_json } = draft;
  const categories = categoriesIn(say);

  return (
    <section className="aud-profile" ref={box}>
      <header>
        <BackButton autoFocus onClick={onClose}>
          {say('Back')}
        </BackButton>
        <h2 dir="auto">{selected ? selected.name.replaceAll('_', ' ') : say('New template')}</h2>
      </header>
      {isReadOnly && <p role="note">{say('Email templates can’t be changed here.')}</p>}
      {isLocked && (
        <p role="note" className="ns-row">
          {say('WhatsApp is checking this template. You can edit it once that’s done.')}
          <button type="button" disabled={isBusy} onClick={props.onRefresh}>
            {say('Refresh')}
          </button>
        </p>
      )}
      <div className="aud-beside">
        <div className="aud-template">
          <div className="web-grid">
            <Field label={say('Name')}>
              <TextInput
                dir="ltr"
                value={name}
                disabled={isReadOnly || isOfficial}
                onChange={(text) => onChange({ name: text })}
              />
            </Field>
            <Field label={say('Language')}>
              <select
                value={language || 'he'}
                disabled={isReadOnly || isOfficial}
                onChange={({ target }) => onChange({ language: target.value })}
              >
                <Options
                  of={templateLanguageOptions(lang, language).map(({ code, label }) => [code, label])}
                />
              </select>
            </Field>
            <Field label={say('Category')}>
              <select
                value={category}
                disabled={isHeld}
                onChange={({ target }) => onChange({ category: target.value })}
              >
                {!Object.hasOwn(categories, category) && <option value={category}>{category}</option>}
                <Options of={Object.entries(categories)} />
              </select>
            </Field>
          </div>
          <Field label={say('Message')}>
            <textarea
              rows={7}
              dir="auto"
              value={body_text}
              disabled={isHeld}
              onChange={({ target }) => onChange({ body_text: target.value })}
            />
          </Field>
          <details className="aud-fields">
            <summary>{say('Header, footer and buttons')}</summary>
            <Field label={say('Header')}>
              <TextInput
                value={header_text}
                disabled={isHeld}
                onChange={(text) => onChange({ header_text: text })}
              />
            </Field>
            <Field label={say('Footer')}>
              <TextInput
                value={footer_text}
                disabled={isHeld}
                onChange={(text) => onChange({ footer_text: text })}
              />
            </Field>
            <Field label={say('Buttons (JSON)')}>
              <textarea
                rows={6}
                dir="ltr"
                className="msg-code"
                spellCheck={false}
                value={buttons_json || '[]'}
                disabled={isHeld}
                onChange={({ target }) => onChange({ buttons_json: target.value })}
              />
            </Field>
          </details>
          {isDeleting ? (
            <div className="aud-ask" role="alertdialog" aria-label={say('Delete this template?')}>
              <p>
                {say('Delete this template?')} <bdi>{selected?.raw.name ?? name}</bdi>
              </p>
              {isOfficial && <p>{say('It’s deleted in all languages.')}</p>}
              <div className="ns-row">
                <button type="button" disabled={isBusy} onClick={() => setDeleting(false)}>
                  {tx('directory.cancel')}
                </button>
                <button type="button" className="danger" disabled={isBusy} onClick={() => onAct('remove')}>
                  {say('Delete')}
                </button>
              </div>
            </div>
          ) : (
            <div className="ns-row">
              <button
                type="button"
                className="primary"
                disabled={isHeld || isBusy}
                onClick={() => onAct('submit')}
              >
                {isOfficial ? say('Submit new version') : say('Submit to WhatsApp')}
              </button>
              <button type="button" disabled={isHeld || isBusy} onClick={() => onAct('save')}>
                {say('Save draft')}
              </button>
              <button type="button" disabled={isReadOnly || isBusy} onClick={() => onAct('validate')}>
                {say('Check')}
              </button>
              <button type="button" disabled={isReadOnly || isBusy} onClick={() => onAct('duplicate')}>
                {say('Duplicate')}
              </button>
              <button
                type="button"
                className="ghost"
                disabled={!selected || isReadOnly || isBusy}
                onClick={() => setDeleting(true)}
              >
                {say('Delete')}
              </button>
            </div>
          )}
          {validation && <TemplateValidationPanel validation={validation} />}
        </div>
        <div>
          <TemplatePreview draft={draft} />
          <TemplateTimeline draft={draft} selected={selected} />
        </div>
      </div>
    </section>
  );
}

function TemplateValidationPanel({
  validation: { isValid, errors, warnings },
}: {
  validation: TemplateValidation;
}) {
  const { say } = useI18n();
  return (
    <div role="status">
      <p className="ns-row">
        <strong>{say('Check')}</strong>
        <ToneBadge tone={isValid ? 'green' : 'red'}>
          {isValid ? say('Valid') : say('Needs changes')}
        </ToneBadge>
      </p>
      {errors.map((one) => (
        <p key={one} className="failure" dir="auto">
          {one}
        </p>
      ))}
      {warnings.map((one) => (
        <p key={one} className="aud-warning" dir="auto">
          {one}
        </p>
      ))}
    </div>
  );
}

/** Shows a template as it is typed. While the JSON of its buttons is half written, the buttons are left out. */
function TemplatePreview({ draft }: { draft: TemplateDraft }) {
  let buttons: TemplateButton[] = [];
  try {
    buttons = parseTemplateButtons(draft.buttons_json) ?? [];
  } catch {
    // the owner is told what is wrong when they save or check the template
  }
  const { components } = componentsOfDraft(draft, buttons);
  const header = components.find(({ type }) => type.toUpperCase() === 'HEADER');
  const media = (Object(header?.example) as { header_url?: unknown[] }).header_url?.[0];
  return <WhatsAppPreview template={{ components }} mediaUrl={typeof media === 'string' ? media : ''} />;
}

function TemplateTimeline({ draft, selected }: Pick<Props, 'draft' | 'selected'>) {
  const speech = useI18n();
  const { say, lang } = speech;
  const raw = selected?.raw;
  const changed = raw && (raw.status_changed_at || raw.updated_at || raw.submitted_at || raw.approved_at);
  return (
    <details className="aud-fields" open={raw?.rejected_reason || raw?.error ? true : undefined}>
      <summary>{say('Status and history')}</summary>
      <dl className="aud-facts">
        <DetailRow
          label={say('At WhatsApp')}
          value={statusLabel(raw && selected.source === 'official' ? templateStatus(raw) : 'draft', speech)}
        />
        <DetailRow label={say('Draft here')} value={statusLabel(raw?.local_status ?? '', speech)} />
        <DetailRow label={say('Category')} value={categoriesIn(say)[draft.category] ?? draft.category} />
        <DetailRow label={say('Language')} value={languageDisplayName(draft.language, lang)} />
        <DetailRow label={say('Quality')} value={raw?.quality_score} />
        <DetailRow label={say('Updated')} value={formatTimeOrDash(changed ?? '', lang)} />
        {raw?.rejected_reason && <DetailRow label={say('Why it was rejected')} value={raw.rejected_reason} />}
        {raw?.error && <DetailRow label={say('Error')} value={raw.error} />}
      </dl>
      <p className="ns-faint">
        {say('Templates belong to the WhatsApp account of the chosen number. Others have their own.')}
      </p>
    </details>
  );
}
