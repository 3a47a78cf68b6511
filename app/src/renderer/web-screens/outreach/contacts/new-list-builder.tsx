import { memo, useState } from 'react';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import {
  ErrorLine,
  Failure,
  Field,
  formatCount,
  RecordAround,
  Segments,
  TextInput,
  useCopyOf,
  useOneAction,
  UserText,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useWhileShown, useRead } from '../../runtime/index.ts';
import type { AudienceApi } from '../audience-api.ts';
import { nameOf, type AudienceContact, type AudienceList } from '../records.ts';
import { hasFurtherConditions, withoutFurtherConditions, type AudienceFilters } from './audience-filters.ts';
import { ContactImportFields } from './contact-import-fields.tsx';
import { importContactsToList, importMessage, isContactImportReady } from './contact-import.ts';
import { EngagementFilterFields, NumericFieldFilters } from './filter-fields.tsx';
import { TagPicker } from './tag-picker.tsx';
import { useContactImport } from './use-contact-import.ts';

const ESTIMATE_AFTER_MS = 200;

interface BuilderProps {
  api: AudienceApi;
  lists: AudienceList[];
  tags: string[];
  initialFilters?: AudienceFilters;
  saveLabel?: string;
  /** The builder stays busy until the returned promise settles. */
  onCreated(list: AudienceList, message: string): unknown;
  onClose(): void;
}

interface NewList {
  source: 'existing' | 'import' | 'empty';
  name: string;
  description: string;
  filters: AudienceFilters;
  /** The list, if it was created but its contacts have yet to be imported. */
  made?: AudienceList;
}

/** Makes a list from existing contacts, from imported ones, or without any. */
export function NewListBuilder(props: BuilderProps) {
  const { api, lists, tags, initialFilters = {}, saveLabel, onCreated, onClose } = props;
  const speech = useI18n();
  const { say, lang } = speech;
  const copyOf = useCopyOf();
  const copy = useWorkingCopy<NewList>(copyOf('list'), () => ({
    ...{ source: 'existing', name: '', description: '', filters: initialFilters },
  }));
  const { source, name, description, filters, made } = copy.value;
  const { set } = copy;
  const [setFilters] = useState(() => (next: AudienceFilters) => set({ filters: next }));
  const contacts = useContactImport(copyOf('contacts of a list'));
  const { form } = contacts;
  const { busy: isSaving, error, run } = useOneAction();
  const estimate = useEstimate(api, filters, source === 'existing');

  const title = name.trim();
  const isTaken =
    !made && !!title && lists.some((list) => list.name.trim().toLowerCase() === title.toLowerCase());
  const isReady =
    source === 'existing' ? !!estimate?.count : source === 'import' ? isContactImportReady(form) : true;

  async function importInto(list: AudienceList) {
    const message = importMessage(await importContactsToList(api, list.id, form), speech);
    // this only reads the new count: if it fails, the import has still succeeded
    const all = await api.lists().catch(() => []);
    await finish(all.find(({ id }) => id === list.id) ?? list, message);
  }
  function end() {
    contacts.copy.end();
    endCopies(copy.place);
  }
  function finish(list: AudienceList, message: string) {
    end();
    return onCreated(list, message);
  }

  const save = () => run(() => copy.send(() => contacts.copy.send(create)));
  async function create() {
    const named = { name: title, description };
    if (source === 'existing') {
      const list = await api.addListFromFilters({ ...named, filters });
      await finish(list, say('List created with {0} contacts.', [formatCount(list.contacts_count, lang)]));
    } else {
      const list = made ?? (await api.addList(named));
      set({ made: list });
      if (source === 'import') await importInto(list);
      else await finish(list, say('List ready. You can now add contacts.'));
    }
  }

  const sources = {
    existing: say('From my existing contacts'),
    import: say('Bring in new contacts'),
    empty: say('Empty list for later'),
  };
  const isFixed = isSaving || !!made;
  return (
    <RecordAround value={copy.place}>
      <section className="aud-builder" aria-label={say('Build a new list')}>
        <div>
          <h2>{say('Who belongs in your new list?')}</h2>
          <p className="muted">
            {say('Choose a source, check the audience, and give it a recognizable name.')}
          </p>
        </div>
        <div className="web-grid">
          <Field label={say('New list name')}>
            <TextInput
              autoFocus
              maxLength={180}
              disabled={isFixed}
              value={made?.name ?? name}
              onChange={(text) => set({ name: text })}
            />
          </Field>
          <Field label={say('List description (optional)')}>
            <TextInput
              maxLength={1200}
              disabled={isFixed}
              value={description}
              onChange={(text) => set({ description: text })}
            />
          </Field>
        </div>
        <Failure>
          {isTaken &&
            say(
              'A list with this name already exists. Choose another name or add contacts to the existing list.',
            )}
        </Failure>
        <fieldset className="aud-fields" disabled={isFixed}>
          <legend>{say('Contact source')}</legend>
          <Segments names={sources} value={source} onChange={(chosen) => set({ source: chosen })} />
        </fieldset>

        {source === 'existing' && (
          <ExistingContacts
            lists={lists}
            tags={tags}
            filters={filters}
            onChange={setFilters}
            estimate={estimate}
          />
        )}
        {source === 'import' && (
          <ContactImportFields value={form} onChange={contacts.change} disabled={isSaving} />
        )}
        {source === 'empty' && (
          <p className="muted">{say('Start with no contacts. Add or import them whenever you are ready.')}</p>
        )}

        {made && (
          <p role="status">
            {say('The list “{0}” was created. Finish importing here or return to it in Lists.', [made.name])}
          </p>
        )}
        <Failure>{error}</Failure>
        <div className="ns-row ns-end">
          <button
            type="button"
            disabled={isSaving}
            onClick={() => {
              if (made) return void finish(made, say('List saved. You can add contacts later.'));
              end();
              onClose();
            }}
          >
            {say('Close')}
          </button>
          <button
            type="button"
            className="primary"
            disabled={isSaving || isTaken || !(title || made) || !isReady}
            onClick={save}
          >
            {isSaving ? say('Saving…') : (saveLabel ?? say('Save and select list'))}
          </button>
        </div>
      </section>
    </RecordAround>
  );
}

interface Estimate {
  count?: number;
  sample?: AudienceContact[];
  hasFailed?: boolean;
}

/** Counts the matching contacts, a moment after the last change. Undefined until the count is known. */
function useEstimate(api: AudienceApi, filters: AudienceFilters, isWanted: boolean): Estimate | undefined {
  const [estimate, setEstimate] = useState<Estimate & { of: AudienceFilters }>();
  useWhileShown(
    ({ later, newest }) => {
      if (!isWanted) return;
      const stillCounts = newest()();
      const tell = (found: Estimate) => stillCounts() && setEstimate({ ...found, of: filters });
      later(ESTIMATE_AFTER_MS, () => api.preview(filters).then(tell, () => tell({ hasFailed: true })));
    },
    [filters, isWanted],
  );
  return estimate?.of === filters ? estimate : undefined;
}

interface ExistingProps {
  lists: AudienceList[];
  tags: string[];
  filters: AudienceFilters;
  onChange(filters: AudienceFilters): void;
  estimate: Estimate | undefined;
}

/** Memoized: with thousands of lists, typing the new list's name must not redraw them all. */
const ExistingContacts = memo(function ExistingContacts({
  lists,
  tags,
  filters,
  onChange,
  estimate,
}: ExistingProps) {
  const { say, lang } = useI18n();
  const set = (change: AudienceFilters) => onChange({ ...filters, ...change });
  const chosen = filters.list_ids ?? [];
  const tagPicker = (label: string, key: 'tags_any' | 'tags_all' | 'tags_none') => (
    <TagPicker
      label={label}
      values={filters[key] ?? []}
      options={tags}
      onChange={(tagged) => set({ [key]: tagged })}
    />
  );
  return (
    <>
      <p className="muted">
        {say(
          'With no lists selected, filters apply to all contacts. Multiple lists are combined without duplicates.',
        )}
      </p>
      {!!lists.length && (
        <ul className="web-checks aud-lists">
          {lists.map(({ id, name, contacts_count }) => (
            <li key={id}>
              <label>
                <input
                  type="checkbox"
                  checked={chosen.includes(id)}
                  onChange={({ target }) => set({ list_ids: withOrWithout(chosen, id, target.checked) })}
                />
                <UserText text={name} /> <span className="muted">{formatCount(contacts_count, lang)}</span>
              </label>
            </li>
          ))}
        </ul>
      )}
      <div className="web-grid aud-top">
        {tagPicker(say('Any of these tags'), 'tags_any')}
        {tagPicker(say('All of these tags'), 'tags_all')}
        {tagPicker(say('Exclude these tags'), 'tags_none')}
        <Field label={say('Name, email or phone contains')}>
          <TextInput value={filters.search ?? ''} onChange={(search) => set({ search })} />
        </Field>
      </div>
      <EngagementFilterFields filters={filters} onChange={onChange} />
      <NumericFieldFilters filters={filters} onChange={onChange} />
      {hasFurtherConditions(filters) && (
        <p className="ns-row">
          {say('Additional conditions from the current audience are preserved.')}
          <button type="button" className="ghost" onClick={() => onChange(withoutFurtherConditions(filters))}>
            {say('Remove additional conditions')}
          </button>
        </p>
      )}
      <div className="aud-estimate" role="status">
        {!estimate ? (
          say('Calculating audience…')
        ) : estimate.hasFailed ? (
          say('Could not calculate this audience. Try changing the filters.')
        ) : (
          <>
            <strong>{say('{0} matching contacts', [formatCount(estimate.count, lang)])}</strong>
            {estimate.sample?.map((contact) => (
              <UserText key={contact.id} text={nameOf(contact)} />
            ))}
          </>
        )}
      </div>
      <p className="ns-faint">
        {say(
          'This list saves the matches at creation time. To update the audience automatically until delivery, use scheduled campaign filters without creating a list.',
        )}
      </p>
    </>
  );
});

/** `NewListBuilder` that loads the contacts' tags itself. */
export function NewListPanel({
  api,
  ...others
}: Omit<BuilderProps, 'tags' | 'saveLabel' | 'initialFilters'>) {
  const { say } = useI18n();
  const tags = useRead('tags', api.tags);
  return (
    <section aria-label={say('New list')}>
      {tags.error !== undefined && (
        <ErrorLine
          text={say('Could not load tags.')}
          retryLabel={say('Retry')}
          onRetry={() => tags.reload()}
        />
      )}
      <NewListBuilder {...others} api={api} tags={tags.data ?? []} saveLabel={say('Create and open list')} />
    </section>
  );
}
