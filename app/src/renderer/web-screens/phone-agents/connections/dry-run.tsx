import { Field, Ltr, UserText, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowField } from '../records.ts';
import { PanelSection } from '../panel-section.tsx';
import { actionLabel } from './labels.ts';
import { nameOf, type ConnectionsCatalog, type PreviewStep } from './records.ts';

/** Made-up answers of a caller, by field key. */
export type DryRunFacts = Record<string, string>;

interface DryRunProps {
  fields: readonly VoiceFlowField[];
  catalog: ConnectionsCatalog;
  facts: DryRunFacts;
  onFacts(facts: DryRunFacts): void;
  /** What the platform would do. Undefined until the owner asks for a preview. */
  steps: PreviewStep[] | undefined;
  onPreview(): void;
}

const keyboards = { phone: 'tel', number: 'decimal', email: 'email' } as const;

/** Previews what would follow a call. Nothing is called, sent or created. */
export function DryRun({ fields, catalog, facts, onFacts, steps, onPreview }: DryRunProps) {
  const { say } = useI18n();
  return (
    <PanelSection
      title={say('Test the connections without executing them')}
      text={say(
        'Enter example details to inspect their mapping and destination. This does not call, send or create tasks.',
      )}
    >
      <div className="web-grid">
        {fields.map(({ key, label, kind }) => {
          const keyboard = Object.hasOwn(keyboards, kind)
            ? keyboards[kind as keyof typeof keyboards]
            : undefined;
          return (
            <Field key={key} label={label || key}>
              <TextInput
                {...(keyboard && { dir: 'ltr', className: 'web-ltr' })}
                data-passing=""
                inputMode={keyboard ?? 'text'}
                autoComplete="off"
                value={facts[key] ?? ''}
                onChange={(text) => onFacts({ ...facts, [key]: text })}
              />
            </Field>
          );
        })}
      </div>
      <button type="button" onClick={onPreview}>
        {say('Preview combination')}
      </button>
      <div role="status">{steps && <Preview steps={steps} fields={fields} catalog={catalog} />}</div>
    </PanelSection>
  );
}

function Preview({
  steps,
  fields,
  catalog,
}: Pick<DryRunProps, 'fields' | 'catalog'> & { steps: PreviewStep[] }) {
  const { say } = useI18n();
  const usual: Record<string, string> = {
    full_name: say('Full name'),
    phone: say('Phone'),
    email: say('Email'),
  };
  const labelOf = (key: string) =>
    (Object.hasOwn(usual, key) && usual[key]) ||
    catalog.contact_fields.find(({ id }) => id === key)?.name ||
    fields.find((field) => field.key === key)?.label ||
    key;
  return (
    <>
      <p className="muted">{say('Preview only — no actions executed')}</p>
      <ol className="voice-events">
        {steps.map((step) => (
          <li key={step.id}>
            <strong>{actionLabel(say, step.action)}</strong>
            <p className={step.matches ? undefined : 'muted'}>
              {step.matches ? say('Condition matches') : say('Will be skipped')}
            </p>
            {step.target && (
              <p>
                <UserText text={nameOf(catalog, step.target)} />
              </p>
            )}
            {step.updates !== undefined && (
              <p>
                {step.updates
                  ? say('An existing contact will be updated')
                  : say('A new contact will be created')}
              </p>
            )}
            {step.list_ids.length > 0 && (
              <p>
                <UserText text={step.list_ids.map((id) => nameOf(catalog, id)).join(' · ')} />
              </p>
            )}
            {step.mapped.length > 0 && (
              <dl>
                {step.mapped.map(([key, value]) => (
                  <div key={key}>
                    <dt>{labelOf(key)}</dt>
                    <dd>
                      {typeof value === 'number' || key === 'phone' || key === 'email' ? (
                        <Ltr text={String(value)} />
                      ) : (
                        <UserText text={value} />
                      )}
                    </dd>
                  </div>
                ))}
              </dl>
            )}
          </li>
        ))}
      </ol>
    </>
  );
}
