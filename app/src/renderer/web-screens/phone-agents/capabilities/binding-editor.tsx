import { Failure, Field, Options, TextInput } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import { TickList } from '../tick-list.tsx';
import { LinkField } from '../testing/link-field.tsx';
import {
  bindingOf,
  emptyServiceBinding,
  noSchema,
  type CapabilityVerifier,
  type Named,
  type ServiceBinding,
} from './records.ts';
import type { Capabilities } from './requests.ts';

interface BindingEditorProps {
  api: Capabilities;
  apps: Named[];
  binding: ServiceBinding | null | undefined;
  onChange(binding: ServiceBinding): void;
  /** Only for a source of information: the fields that the agent may read. */
  fields?: { chosen: string[]; onChange(fields: string[]): void };
  /** Only for checking who is calling: the fields in which the caller and their email address are found. */
  verifier?: { value: CapabilityVerifier; onChange(changes: Partial<CapabilityVerifier>): void };
  /** Whether every caller may hear the information. If so, no field identifies the customer. */
  forEveryone?: boolean;
}

/** Chooses a table in one of the account's apps, and which of its fields and records the agent may use. */
export function ServiceBindingEditor({
  api,
  apps,
  binding,
  onChange,
  fields,
  verifier,
  forEveryone = false,
}: BindingEditorProps) {
  const { say } = useI18n();
  const now = { ...emptyServiceBinding, ...binding };
  const { app_id, entity, subject_field, filters } = now;
  const schema = useRead(JSON.stringify([app_id, entity]), async () =>
    app_id ? api.schema(app_id, entity) : noSchema,
  );
  const { data = noSchema, error } = schema;
  const names = data.fields.map((name) => ({ id: name, name }));
  const set = (changes: Partial<ServiceBinding>) => onChange({ ...now, ...changes });
  const choice = (label: string, value: string, options: Named[], choose: (id: string) => void) => (
    <LinkField label={label} value={value} options={options} placeholder={say('Select…')} onChange={choose} />
  );

  return (
    <>
      <Failure>{error !== undefined && phoneErrorText(error, say)}</Failure>
      <div className="web-grid">
        {choice(say('Application'), app_id, apps, (id) => onChange(bindingOf(id, forEveryone)))}
        {choice(say('Entity'), entity, data.entities, (id) => set({ entity: id }))}
        {!forEveryone &&
          choice(say('Customer identity field'), subject_field, names, (id) => set({ subject_field: id }))}
        {verifier && (
          <>
            {choice(say('Initial lookup field'), verifier.value.lookup_field, names, (lookup_field) =>
              verifier.onChange({ lookup_field }),
            )}
            {choice(say('Registered email field'), verifier.value.email_field, names, (email_field) =>
              verifier.onChange({ email_field }),
            )}
          </>
        )}
      </div>
      {fields && data.fields.length > 0 && (
        <TickList
          legend={
            forEveryone
              ? say('Fields available to every caller')
              : say('Fields available to the verified customer')
          }
          options={names}
          chosen={fields.chosen}
          onChange={fields.onChange}
        />
      )}
      <details>
        <summary>{say('Additional fixed scope (such as business or branch)')}</summary>
        {Object.entries(filters).map(([name, value]) => (
          <div key={name} className="ns-row">
            <Field label={<bdi>{name}</bdi>} className="ns-grow">
              <TextInput value={value} onChange={(text) => set({ filters: { ...filters, [name]: text } })} />
            </Field>
            <button
              type="button"
              className="ghost"
              onClick={() =>
                set({ filters: Object.fromEntries(Object.entries(filters).filter(([one]) => one !== name)) })
              }
            >
              {say('Remove')}
            </button>
          </div>
        ))}
        <select
          aria-label={say('Add fixed filter')}
          value=""
          onChange={({ target }) => set({ filters: { ...filters, [target.value]: '' } })}
        >
          <option value="">{say('Add filter field…')}</option>
          <Options
            of={data.fields
              .filter((name) => name !== subject_field && !Object.hasOwn(filters, name))
              .map((name) => [name, name])}
          />
        </select>
      </details>
    </>
  );
}
