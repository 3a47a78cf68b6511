import { Field, ParsedInput, Switch } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { PanelSection } from '../panel-section.tsx';
import type { BusinessConnectionsProps } from '../panel-props.ts';
import { ItemCards } from '../settings/item-cards.tsx';
import { LongText } from '../settings/text-fields.tsx';
import { TickList } from '../tick-list.tsx';
import { LinkCondition, LinkField } from '../testing/link-field.tsx';
import { readWords, withValue } from '../typed-values.ts';
import {
  changedIntegrations,
  integrationsOf,
  MOST_HANDOFFS,
  MOST_RULES,
  newContact,
  withoutContact,
  type AgentHandoff,
  type IntegrationContact,
  type ListRoutingRule,
  type VoiceFlowIntegrations,
} from './integrations.ts';
import type { ConnectionsCatalog, Named } from './records.ts';

interface SettingsProps extends Pick<BusinessConnectionsProps, 'doc' | 'setDoc'> {
  catalog: ConnectionsCatalog;
}

/** The settings for what happens once a caller has confirmed their details. */
export function Settings({ catalog, doc, setDoc }: SettingsProps) {
  const { say } = useI18n();
  const links = integrationsOf(doc);
  const { contact } = links;
  const fields = doc.fields.map(({ key, label }) => ({ id: key, name: label || key }));
  const change = (changes: Partial<VoiceFlowIntegrations>) =>
    setDoc((now) => ({ ...now, integrations: changedIntegrations(now, changes) }));

  return (
    <>
      <PanelSection
        title={say('Follow through after caller confirmation')}
        text={say('Save and publish to apply. Simulations never create contacts, messages or tasks.')}
      >
        <Switch
          label={say('Enable connections')}
          checked={links.enabled}
          onChange={(enabled) => change({ enabled })}
        />
      </PanelSection>
      <PanelSection
        title={say('Contacts & lists')}
        text={say('Update the same contact, preserving their existing consent choices.')}
      >
        <Switch
          label={say('Save to contacts')}
          checked={!!contact}
          onChange={(isOn) => change(isOn ? { contact: newContact(doc.fields) } : withoutContact)}
        />
        {contact && (
          <ContactFields
            contact={contact}
            catalog={catalog}
            fields={fields}
            onChange={(changes) => change({ contact: { ...contact, ...changes } })}
          />
        )}
      </PanelSection>
      {contact && (
        <>
          <PanelSection
            title={say('An existing customer journey')}
            text={say(
              'An approved journey can continue through WhatsApp, email or SMS, according to its settings.',
            )}
          >
            <LinkField
              label={say('Follow-up journey')}
              value={links.workflow_id}
              options={catalog.workflows}
              placeholder={say('No journey')}
              onChange={(workflow_id) => change({ workflow_id })}
            />
            {links.workflow_id && (
              <Switch
                label={say('Only for newly added list members')}
                checked={links.only_new_members}
                onChange={(only_new_members) => change({ only_new_members })}
              />
            )}
            <Switch
              label={say('Record a lead in conversion analytics')}
              checked={links.record_lead}
              onChange={(record_lead) => change({ record_lead })}
            />
          </PanelSection>
          <Rules
            rules={links.segments}
            lists={catalog.lists}
            fields={fields}
            onChange={(segments) => change({ segments })}
          />
        </>
      )}
      <Handoffs
        handoffs={links.handoffs}
        agents={catalog.agents}
        fields={fields}
        onChange={(handoffs) => change({ handoffs })}
      />
    </>
  );
}

interface ContactFieldsProps {
  contact: IntegrationContact;
  catalog: ConnectionsCatalog;
  fields: Named[];
  onChange(changes: Partial<IntegrationContact>): void;
}

function ContactFields({ contact, catalog, fields, onChange }: ContactFieldsProps) {
  const { say } = useI18n();
  const mapping = (attributes: Named[], part: 'fields' | 'custom_fields') => (
    <div className="web-grid">
      {attributes.map(({ id, name }) => (
        <LinkField
          key={id}
          label={name}
          value={contact[part][id]}
          options={fields}
          placeholder={say('Not mapped')}
          onChange={(field) => onChange({ [part]: withValue(contact[part], id, field) })}
        />
      ))}
    </div>
  );
  return (
    <>
      <TickList
        legend={say('Destination lists')}
        options={catalog.lists}
        chosen={contact.list_ids}
        onChange={(list_ids) => onChange({ list_ids })}
      >
        {!catalog.lists.length && say('Create a list in Outreach to connect it here.')}
      </TickList>
      {mapping(
        [
          { id: 'phone', name: say('Phone') },
          { id: 'email', name: say('Email') },
          { id: 'full_name', name: say('Full name') },
        ],
        'fields',
      )}
      <Field label={say('Labels for these requests (comma separated)')}>
        <ParsedInput
          value={contact.tags}
          parse={readWords}
          format={(tags) => tags.join(', ')}
          placeholder={say('Phone, New enquiry')}
          onChange={(tags) => onChange({ tags })}
        />
      </Field>
      <details>
        <summary>{say('Additional business fields')}</summary>
        <p className="ns-faint">
          {catalog.contact_fields.length
            ? say('Mapped fields must be required in the flow’s save step.')
            : say('Define business fields in Outreach first.')}
        </p>
        {mapping(catalog.contact_fields, 'custom_fields')}
      </details>
    </>
  );
}

interface RulesProps {
  rules: ListRoutingRule[];
  lists: Named[];
  fields: Named[];
  onChange(rules: ListRoutingRule[]): void;
}

function Rules({ rules, lists, fields, onChange }: RulesProps) {
  const { say } = useI18n();
  return (
    <PanelSection
      title={say('Route by the caller’s answer')}
      text={say('For example: a sales enquiry also joins your prospects list.')}
    >
      <ItemCards
        items={rules}
        idOf={(_, at) => at}
        nameOf={({ list_id }) => lists.find(({ id }) => id === list_id)?.name ?? say('Routing rule')}
        addLabel={say('Routing rule')}
        removeLabel={say('Remove rule')}
        isFull={rules.length >= MOST_RULES}
        onAdd={() =>
          onChange([...rules, { list_id: '', when: [{ field: fields[0]?.id ?? '', equals: '' }] }])
        }
        onRemove={(_, at) => onChange(rules.toSpliced(at, 1))}
      >
        {(rule, at) => (
          <div className="voice-part">
            <div className="web-grid">
              <LinkField
                label={say('Also add to list')}
                value={rule.list_id}
                options={lists}
                placeholder={say('Choose a list')}
                onChange={(list_id) => onChange(rules.with(at, { ...rule, list_id }))}
              />
              <LinkCondition
                required
                value={rule.when}
                fields={fields}
                onChange={(when) => onChange(rules.with(at, { ...rule, when }))}
              />
            </div>
          </div>
        )}
      </ItemCards>
    </PanelSection>
  );
}

interface HandoffsProps {
  handoffs: AgentHandoff[];
  agents: Named[];
  fields: Named[];
  onChange(handoffs: AgentHandoff[]): void;
}

function Handoffs({ handoffs, agents, fields, onChange }: HandoffsProps) {
  const { say } = useI18n();
  return (
    <PanelSection
      title={say('Hand off to an agent or team manager')}
      text={say(
        'Choose an agent in this business and define its task. Its usual permissions, approvals and budget still apply.',
      )}
    >
      <ItemCards
        items={handoffs}
        idOf={(_, at) => at}
        nameOf={({ agent_id }) => agents.find(({ id }) => id === agent_id)?.name ?? say('Assigned agent')}
        addLabel={say('Assign an agent')}
        removeLabel={say('Remove handoff')}
        isFull={handoffs.length >= MOST_HANDOFFS}
        onAdd={() => onChange([...handoffs, { agent_id: '', instructions: '', when: [] }])}
        onRemove={(_, at) => onChange(handoffs.toSpliced(at, 1))}
      >
        {(handoff, at) => {
          const set = (changes: Partial<AgentHandoff>) =>
            onChange(handoffs.with(at, { ...handoff, ...changes }));
          return (
            <div className="voice-part">
              <LinkField
                label={say('Assigned agent')}
                value={handoff.agent_id}
                options={agents}
                placeholder={say('Choose an agent')}
                onChange={(agent_id) => set({ agent_id })}
              />
              <LongText
                label={say('Follow-through instructions')}
                rows={3}
                maxLength={8000}
                placeholder={say(
                  'For example: prepare a quote draft from the confirmed details and bring it to me for review.',
                )}
                value={handoff.instructions}
                onChange={(instructions) => set({ instructions })}
              />
              <div className="web-grid">
                <LinkCondition value={handoff.when} fields={fields} onChange={(when) => set({ when })} />
              </div>
            </div>
          );
        }}
      </ItemCards>
    </PanelSection>
  );
}
