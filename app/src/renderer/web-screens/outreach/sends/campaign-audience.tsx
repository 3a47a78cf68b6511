import { memo, useMemo, useRef, useState } from 'react';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { isSame } from '../../../controls/working-copy.ts';
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { joined } from '../../../words/figures.ts';
import { searchable } from '../../../words/searchable.ts';
import {
  ErrorLine,
  Failure,
  Field,
  formatCount,
  Segments,
  TextInput,
  useCopyOf,
  useOneAction,
  UserText,
  useWorkingCopy,
} from '../../kit/index.ts';
import { CompactSelect } from '../../messages/compact-select.tsx';
import { SelectionSection } from '../../messages/selection-section.tsx';
import { useI18n, useRead, type Speech } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { without, type AudienceFilters } from '../contacts/audience-filters.ts';
import { ContactImportFields } from '../contacts/contact-import-fields.tsx';
import { importContactsToList, importMessage, isContactImportReady } from '../contacts/contact-import.ts';
import { EngagementFilterFields, NumericFieldFilters } from '../contacts/filter-fields.tsx';
import { NewListBuilder } from '../contacts/new-list-builder.tsx';
import { TagPicker } from '../contacts/tag-picker.tsx';
import { useContactImport } from '../contacts/use-contact-import.ts';
import type { AudienceList } from '../records.ts';
import type { AudienceFieldsProps } from './campaign-composer.ts';

const recipientsIn = ({ audience_scope, list_ids, filters }: AudienceFieldsProps['value']) => ({
  audience_scope,
  list_ids,
  filters,
});

/** Who receives a campaign: lists or everybody, and conditions on top. */
export function CampaignAudienceFields(props: AudienceFieldsProps) {
  const { value, onChange, latest: now, filters, recount } = props;
  const { say } = useI18n();
  const { api, lists, dashboard } = useAudience();
  const tags = useRead('tags', api.tags);
  const [panel, setPanel] = useState<'' | 'list' | 'contacts'>('');
  const [notice, setNotice] = useState('');
  // `set` stays the same, and calls the newest `onChange` also for a late answer or a part that wasn't drawn anew
  const latest = useRef(onChange);
  latest.current = onChange;
  const [set] = useState(() => (changes: Partial<AudienceFieldsProps['value']>) => latest.current(changes));
  const { audience_scope: scope, list_ids } = value;
  // lists that were deleted meanwhile no longer count as chosen
  const chosen = useMemo(
    () => (dashboard.data ? list_ids.filter((id) => lists.some((list) => list.id === id)) : list_ids),
    [dashboard.data, lists, list_ids],
  );
  const only = chosen.length === 1 ? lists.find(({ id }) => id === chosen[0]) : undefined;
  const isAll = scope === 'all';

  async function reload() {
    await Promise.all([dashboard.reload({ quiet: true }), tags.reload({ quiet: true })]);
    recount();
  }
  const closePanel = (which: typeof panel) => setPanel((open) => (open === which ? '' : open));
  async function takeList(list: AudienceList, message: string) {
    await reload();
    // `value` is from when the owner asked for the list. Recipients that they have chosen since stay.
    if (isSame(recipientsIn(now()), recipientsIn(value)))
      set({ audience_scope: 'lists', list_ids: [list.id], filters: {} });
    closePanel('list');
    setNotice(message);
  }
  const names = lists.filter(({ id }) => chosen.includes(id)).map(({ name }) => name);
  const toggle = (which: typeof panel) => {
    setNotice('');
    setPanel(panel === which ? '' : which);
  };

  return (
    <>
      <SelectionSection label={say('Audience')} summary={isAll ? say('All contacts') : joined(...names)}>
        {(close) => (
          <div className="aud-panel">
            <Segments
              label={say('Audience')}
              names={{ lists: say('Selected lists'), all: say('All contacts') }}
              value={isAll ? 'all' : 'lists'}
              onChange={(audience_scope) => {
                set({ audience_scope });
                if (audience_scope === 'all') close();
              }}
            />
            {!isAll && (
              <ListChoice lists={lists} chosen={chosen} onChange={(list_ids) => set({ list_ids })} />
            )}
          </div>
        )}
      </SelectionSection>
      <div className="ns-row">
        <button type="button" aria-expanded={panel === 'list'} onClick={() => toggle('list')}>
          {isAll ? say('Save audience as a new list') : say('New list')}
        </button>
        {!isAll && only && (
          <button type="button" aria-expanded={panel === 'contacts'} onClick={() => toggle('contacts')}>
            {say('Add contacts to this list')}
          </button>
        )}
      </div>
      {panel === 'list' && (
        <NewListBuilder
          api={api}
          lists={lists}
          tags={tags.data ?? []}
          initialFilters={filters as AudienceFilters}
          onCreated={takeList}
          onClose={() => setPanel('')}
        />
      )}
      {panel === 'contacts' && only && (
        <AddContacts
          key={only.id}
          list={only}
          onClose={() => setPanel('')}
          onAdded={async (message) => {
            closePanel('contacts');
            setNotice(message);
            set({}); // counts as an edit of the campaign, so that its draft is stored
            await reload();
          }}
        />
      )}
      {notice && <p role="status">{notice}</p>}
      {tags.error !== undefined && (
        <ErrorLine text={say('Could not load your tags.')} retryLabel={say('Reload tags')} onRetry={reload} />
      )}
      <Conditions
        filters={value.filters as AudienceFilters}
        onChange={(next) => set({ filters: next })}
        tags={tags.data ?? []}
      />
    </>
  );
}

interface ChoiceProps {
  lists: AudienceList[];
  chosen: string[];
  onChange(ids: string[]): void;
}

/** Memoized: there may be thousands of lists, and typing elsewhere must not redraw them. */
const ListChoice = memo(
  function ListChoice({ lists, chosen, onChange }: ChoiceProps) {
    const { say, lang } = useI18n();
    const [search, setSearch] = useState('');
    const wanted = searchable(search);
    const found = lists.filter(({ name }) => searchable(name).includes(wanted));
    return (
      <>
        {!!lists.length && (
          <input
            type="search"
            dir="auto"
            aria-label={say('Find a list…')}
            placeholder={say('Find a list…')}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
        )}
        {!lists.length && <p>{say('Create your first list here, without leaving setup.')}</p>}
        {!!lists.length && !found.length && <p>{say('No matching lists found.')}</p>}
        <ul className="web-checks aud-choose">
          {found.map(({ id, name, description, contacts_count }) => (
            <li key={id}>
              <label>
                <input
                  type="checkbox"
                  checked={chosen.includes(id)}
                  onChange={({ target }) => onChange(withOrWithout(chosen, id, target.checked))}
                />
                <span className="ns-grow">
                  <UserText text={name} />
                  <small className="muted">
                    {description ? <UserText text={description} /> : say('Contact list')}
                  </small>
                </span>
                <span className="muted">{formatCount(contacts_count, lang)}</span>
              </label>
            </li>
          ))}
        </ul>
        <p className="ns-faint" role="status">
          {chosen.length === 1
            ? say('1 list selected.')
            : chosen.length
              ? say('{0} lists selected. Contacts in multiple lists receive one message.', [chosen.length])
              : say('Choose an existing list or create one from your contacts.')}
        </p>
      </>
    );
  },
  (before, after) => before.lists === after.lists && before.chosen === after.chosen,
);

interface AddProps {
  list: AudienceList;
  onClose(): void;
  onAdded(message: string): Promise<void>;
}

function AddContacts({ list, onClose, onAdded }: AddProps) {
  const speech = useI18n();
  const { say } = speech;
  const { api } = useAudience();
  const { copy, form, change } = useContactImport(useCopyOf()('contacts', list.id));
  const { busy, error, run } = useOneAction();

  const add = () =>
    run(() =>
      copy.send(async () => {
        const message = importMessage(await importContactsToList(api, list.id, form), speech);
        copy.end();
        await onAdded(message);
      }),
    );
  function close() {
    copy.end();
    onClose();
  }
  const title = say('Add contacts to {0}', [list.name]);
  return (
    <section className="msg-group" aria-label={title}>
      <h4 dir="auto">{title}</h4>
      <ContactImportFields value={form} onChange={change} disabled={busy} />
      <Failure>{error}</Failure>
      <div className="ns-row ns-end">
        <button type="button" disabled={busy} onClick={close}>
          {say('Close')}
        </button>
        <button type="button" disabled={busy || !isContactImportReady(form)} onClick={add}>
          {say('Add contacts')}
        </button>
      </div>
    </section>
  );
}

interface ConditionProps {
  filters: AudienceFilters;
  onChange(filters: AudienceFilters): void;
  tags: string[];
}

/** Restrictions with which the campaign began, such as a single contact. This form can remove them, but not add any. */
const restrictionNames = (say: Speech['say']): Record<string, string> => ({
  contact_id: say('One previously selected contact'),
  contact_ids: say('Previously selected contacts'),
  app_id: say('Contacts from a specific app'),
  list_names: say('Lists selected by name'),
});

const isPresent = (value: unknown) => (Array.isArray(value) ? !!value.length : !!value);

function Conditions({ filters, onChange, tags }: ConditionProps) {
  const { say } = useI18n();
  const { tags_any = [], tags_all = [], tags_none = [], search = '' } = filters;
  const [match, setMatch] = useState<'tags_any' | 'tags_all'>(tags_all.length ? 'tags_all' : 'tags_any');
  const rule = useWorkingCopy(useCopyOf()('condition'), () => ({ field: '', equals: '' }));
  const { field, equals } = rule.value;
  const set = (changes: AudienceFilters) => onChange({ ...filters, ...changes });
  const rules = Object.entries(asRecord(filters.field_equals)).map(([name, wanted]): [string, string] => [
    name,
    String(wanted),
  ]);
  const restrictions = Object.entries(restrictionNames(say)).filter(([key]) => isPresent(filters[key]));

  const summary = joined(
    ...restrictions.map(([, label]) => label),
    ...[...tags_any, ...tags_all].map((tag) => `+ ${asText(tag)}`),
    ...tags_none.map((tag) => `− ${asText(tag)}`),
    search,
    filters.engagement && say('Message activity condition'),
    !!asList(filters.field_numeric).length && say('Numeric field conditions'),
    ...rules.map(([name, wanted]) => `${name}: ${wanted}`),
  );
  function turnMatch(next: string) {
    if (next === match) return;
    setMatch(next === 'tags_all' ? 'tags_all' : 'tags_any');
    const tagged = filters[match] ?? [];
    set({ [match]: [], [next]: tagged });
  }
  function addRule() {
    set({ field_equals: { ...asRecord(filters.field_equals), [field.trim()]: equals } });
    rule.discard();
  }
  function removeRule(name: string) {
    const left = without(asRecord(filters.field_equals), name);
    onChange(
      Object.keys(left).length ? { ...filters, field_equals: left } : without(filters, 'field_equals'),
    );
  }

  return (
    <SelectionSection
      label={say('Audience filters')}
      summary={summary || say('Selected audience, no additional filters')}
      initiallyOpen={false}
    >
      <div className="aud-panel">
        <div>
          <h4>{say('Who in this audience should receive it?')}</h4>
          <p className="ns-faint">
            {say(
              'For scheduled sends, filters are evaluated at delivery. Narrow the audience by tags or contact details.',
            )}
          </p>
        </div>
        {restrictions.map(([key, label]) => (
          <p key={key} className="ns-row">
            {label}
            <button type="button" className="ghost" onClick={() => onChange(without(filters, key))}>
              {say('Remove restriction')}
            </button>
          </p>
        ))}
        <CompactSelect
          label={say('Match tags')}
          value={match}
          options={[
            { value: 'tags_any', label: say('Any selected tag') },
            { value: 'tags_all', label: say('All selected tags') },
          ]}
          onChange={turnMatch}
        />
        <TagPicker
          label={say('Include tags')}
          values={filters[match] ?? []}
          options={tags}
          onChange={(all) => set({ [match]: all })}
        />
        <TagPicker
          label={say('Exclude anyone with these tags')}
          values={tags_none}
          options={tags}
          onChange={(all) => set({ tags_none: all })}
        />
        <EngagementFilterFields filters={filters} onChange={onChange} />
        <NumericFieldFilters filters={filters} onChange={onChange} />
        <details className="aud-fields">
          <summary>{say('Filter by contact details')}</summary>
          <Field label={say('Name, phone or email contains')}>
            <TextInput value={search} onChange={(text) => set({ search: text })} />
          </Field>
          <ul>
            {rules.map(([name, wanted]) => (
              <li key={name} className="ns-row">
                <span>
                  <UserText text={name} namesRow /> = <UserText text={wanted} />
                </span>
                <button
                  type="button"
                  className="ghost tiny-btn"
                  aria-label={say('Remove rule {0}', [name])}
                  onClick={() => removeRule(name)}
                >
                  {say('Remove')}
                </button>
              </li>
            ))}
          </ul>
          <div className="web-grid">
            <Field label={say('Custom field')}>
              <TextInput
                placeholder={say('For example: city')}
                value={field}
                onChange={(text) => rule.set({ field: text })}
              />
            </Field>
            <Field label={say('Equals')}>
              <TextInput value={equals} onChange={(text) => rule.set({ equals: text })} />
            </Field>
          </div>
          <button type="button" disabled={!field.trim()} onClick={addRule}>
            {say('Add condition')}
          </button>
        </details>
      </div>
    </SelectionSection>
  );
}
