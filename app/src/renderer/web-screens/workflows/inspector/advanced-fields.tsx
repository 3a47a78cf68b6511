import { useEffect, useRef, useState } from 'react';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { messageOf } from '../../../../shared/error-mark.ts';
import { asList, asText } from '../../../screens/host/index.ts';
import {
  ErrorLine,
  Field,
  LockedFields,
  TextInput,
  Tick,
  useCopyOf,
  useOneAction,
  useWorkingCopy,
  type RunAction,
} from '../../kit/index.ts';
import { EmailSenderPicker } from '../../messages/email-sender-picker.tsx';
import type { MessageTemplate } from '../../messages/templates.ts';
import { useI18n } from '../../runtime/index.ts';
import { joined } from '../../../words/figures.ts';
import { isAdvancedType } from '../model/advanced-steps.ts';
import type { Data } from '../model/graph.ts';
import type { JourneyApi } from '../requests.ts';
import { NumberField, Select, TextArea } from './fields.tsx';

interface Props {
  api: JourneyApi;
  node: { type: string; data: Data };
  /** `isDefault`: the app has filled in a default, which isn't an edit of the owner's. */
  onChange(patch: Data, how?: { isDefault: boolean }): void;
}

type Named = { id: string; name: string };
type Dashboard = Awaited<ReturnType<JourneyApi['dashboard']>>;

/** The settings of advanced steps, such as goals and scores. Shows nothing for other steps. */
export default function AdvancedStepFields({ api, node, onChange }: Props) {
  const { type, data } = node;
  const { say, lang } = useI18n();
  const text = (key: string) => asText(data[key]);
  const plain = (key: string, label: string, more = {}) => (
    <Field label={label}>
      <TextInput {...more} value={text(key)} onChange={(value) => onChange({ [key]: value })} />
    </Field>
  );
  const number = (key: string, label: string) => (
    <NumberField label={label} value={data[key]} onChange={(value) => onChange({ [key]: value })} />
  );
  if (!isAdvancedType(type)) return null;
  switch (type) {
    case 'wait_until':
      return (
        <>
          {plain('at', say('ISO date with timezone or {{global.webinar_at}}'))}
          {number('offset_minutes', say('Offset minutes (negative = before)'))}
        </>
      );
    case 'business_hours': {
      const days = asList(data.weekdays);
      const names = [say('Mon'), say('Tue'), say('Wed'), say('Thu'), say('Fri'), say('Sat'), say('Sun')];
      return (
        <>
          {plain('timezone', say('Timezone, e.g. Asia/Jerusalem'))}
          <div className="web-grid">
            {plain('start', say('From'), { type: 'time' })}
            {plain('end', say('To'), { type: 'time' })}
          </div>
          <div className="journey-checks" role="group" aria-label={say('Open days')}>
            {names.map((name, day) => (
              <Tick
                key={day}
                label={name}
                checked={days.includes(day)}
                onChange={(isOn) => onChange({ weekdays: withOrWithout(days, day, isOn) })}
              />
            ))}
          </div>
        </>
      );
    }
    case 'score':
      return (
        <>
          {plain('field', say('Contact field key'))}
          {number('amount', say('Score change'))}
        </>
      );
    case 'capture':
      return (
        <>
          {plain('field', say('Contact field key'))}
          <Select
            label={say('Capture')}
            value={text('path') || 'text'}
            options={[
              ['text', say('Reply text')],
              ['button_id', say('Selected button')],
              ['url', say('Clicked URL')],
            ]}
            onChange={(path) => onChange({ path })}
          />
        </>
      );
    case 'goal':
      return (
        <>
          {plain('name', say('Goal name'))}
          <Tick
            label={say('End flow when this goal is reached')}
            checked={data.exit !== false}
            onChange={(exit) => onChange({ exit })}
          />
        </>
      );
    case 'entry_guard':
      return (
        <>
          {number('cooldown_hours', say('Hours before re-entry'))}
          <p className="ns-faint">
            {say('Place at the start to prevent repeat enrollment for the same contact.')}
          </p>
        </>
      );
    default:
      return <LinkedFields key={type} api={api} type={type} data={data} onChange={onChange} lang={lang} />;
  }
}

const choice = (empty: string, all: Named[] = []) =>
  [['', empty], ...all.map(({ id, name }) => [id, name] as const)] as const;

/** The settings of steps that refer to one of the account's lists, agents or senders. */
function LinkedFields({
  api,
  type,
  data,
  onChange,
  lang,
}: Omit<Props, 'node'> & Props['node'] & { lang: string }) {
  const { say } = useI18n();
  const text = (key: string) => asText(data[key]);
  const latest = useRef(api);
  useEffect(() => void (latest.current = api));
  const [known, setKnown] = useState<Dashboard>();
  const { busy, error, setError, run } = useOneAction();
  const fail = (failure: unknown) => setError(messageOf(failure));

  useEffect(() => {
    let isWanted = true;
    latest.current.dashboard().then(
      (answer) => isWanted && setKnown(answer),
      (failure: unknown) => isWanted && fail(failure),
    );
    return () => void (isWanted = false);
  }, []);

  const alert = error && <ErrorLine text={error} />;

  if (type === 'membership')
    return (
      <>
        <Select
          label={say('List')}
          value={text('list_id')}
          options={choice(say('Choose'), known?.lists)}
          onChange={(list_id) => onChange({ list_id })}
        />
        <Select
          label={say('Action')}
          value={text('operation') || 'add'}
          options={[
            ['add', say('Add to list')],
            ['remove', say('Remove from list')],
          ]}
          onChange={(operation) => onChange({ operation })}
        />
        <p className="ns-faint">
          {say('Continuation stays in this flow. Add a subflow to run another process.')}
        </p>
        {alert}
      </>
    );

  if (type === 'agent_handoff')
    return (
      <>
        <Select
          label={say('Agent for customer replies')}
          value={text('agent_id')}
          options={choice(say('Choose public agent'), known?.agents)}
          onChange={(agent_id) => onChange({ agent_id })}
        />
        <p className="ns-faint">
          {say('This ends the Flow. The customer’s next messages go to the selected agent.')}
        </p>
        <LockedFields while={busy}>
          <NewAgent
            busy={busy}
            onCreate={(form, close) =>
              run(async () => {
                const agent = await api.addReplyAgent({ ...form, language: lang });
                setKnown((now) => now && { ...now, agents: [...now.agents, agent] });
                onChange({ agent_id: agent.id });
                close();
              })
            }
          />
        </LockedFields>
        {alert}
      </>
    );

  const isWhatsApp = text('channel') === 'whatsapp_template';
  return (
    <>
      <Select
        label={say('Channel')}
        value={isWhatsApp ? 'whatsapp_template' : 'email'}
        options={[
          ['email', say('Email')],
          ['whatsapp_template', 'WhatsApp'],
        ]}
        onChange={(channel) => onChange({ channel })}
      />
      {isWhatsApp ? (
        <WhatsAppNotice
          api={api}
          data={data}
          onChange={onChange}
          senders={known?.senders ?? []}
          busy={busy}
          run={run}
          fail={fail}
        />
      ) : (
        <>
          <EmailSenderPicker
            api={api.writing}
            value={text('app_id')}
            onChange={(app_id, how) => onChange({ app_id }, how)}
          />
          <Select
            label={say('Recipient')}
            value={text('destination') || 'owner'}
            options={[
              ['owner', say('Account owner')],
              ['email', say('Another email')],
            ]}
            onChange={(destination) => onChange({ destination })}
          />
          {text('destination') === 'email' && (
            <Field label={say('Recipient email')}>
              <TextInput type="email" value={text('email')} onChange={(email) => onChange({ email })} />
            </Field>
          )}
          <Field label={say('Subject')}>
            <TextInput value={text('subject')} onChange={(subject) => onChange({ subject })} />
          </Field>
          <TextArea
            label={say('Message (variables supported)')}
            rows={5}
            value={text('body')}
            onChange={(body) => onChange({ body })}
          />
        </>
      )}
      {alert}
    </>
  );
}

const EMPTY_AGENT = { name: '', purpose: '', instructions: '', knowledge: '' };

function NewAgent({
  busy,
  onCreate,
}: {
  busy: boolean;
  onCreate(form: typeof EMPTY_AGENT, close: () => void): unknown;
}) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  const copy = useWorkingCopy(useCopyOf()('reply agent'), () => EMPTY_AGENT);
  const { value: form } = copy;
  const labels = {
    name: say('Name'),
    purpose: say('Purpose'),
    instructions: say('Instructions and allowed behavior'),
    knowledge: say('Business knowledge'),
  };
  return (
    <>
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {say('Create a new agent here')}
      </button>
      {isOpen && (
        <fieldset className="journey-condition">
          {(Object.keys(labels) as (keyof typeof labels)[]).map((key) => (
            <TextArea
              key={key}
              label={labels[key]}
              rows={key === 'name' ? 1 : 2}
              value={form[key]}
              onChange={(value) => copy.set({ [key]: value })}
            />
          ))}
          <button
            type="button"
            className="primary"
            disabled={busy}
            onClick={() =>
              copy.send(() =>
                onCreate(form, () => {
                  copy.discard();
                  setOpen(false);
                }),
              )
            }
          >
            {say('Create and select')}
          </button>
        </fieldset>
      )}
    </>
  );
}

interface NoticeProps extends Omit<Props, 'node'> {
  data: Data;
  senders: Dashboard['senders'];
  busy: boolean;
  run: RunAction;
  fail(failure: unknown): void;
}

function WhatsAppNotice({ api, data, onChange, senders, busy, run, fail }: NoticeProps) {
  const { say } = useI18n();
  const text = (key: string) => asText(data[key]);
  const [search, setSearch] = useState('');
  const [found, setFound] = useState<Awaited<ReturnType<JourneyApi['findContacts']>>>([]);
  const [loaded, setLoaded] = useState<{ sender: string; templates: MessageTemplate[] }>();
  const [sender, contact] = [text('sender_phone_number_id'), text('contact_id')];
  const templates = loaded?.sender === sender ? loaded.templates : [];
  const latest = useRef({ api, fail });
  useEffect(() => void (latest.current = { api, fail }));

  useEffect(() => {
    if (!sender) return undefined;
    let isWanted = true;
    latest.current.api.templates(sender).then(
      (all) =>
        isWanted && setLoaded({ sender, templates: all.filter(({ status }) => status === 'APPROVED') }),
      (failure: unknown) => isWanted && latest.current.fail(failure),
    );
    return () => void (isWanted = false);
  }, [sender]);

  const people = found.map((one) => [one.id, joined(one.name || one.phone, one.phone)] as const);
  const isListed = !contact || found.some(({ id }) => id === contact);
  const template = text('template_name') && `${text('template_name')}|${text('template_language')}`;
  return (
    <>
      <Select
        label={say('Sender')}
        value={sender}
        options={[['', say('Choose')], ...senders.map(({ id, phone }) => [id, phone || id] as const)]}
        onChange={(id) => onChange({ sender_phone_number_id: id })}
      />
      <Field label={say('Find existing recipient')}>
        <TextInput data-passing="" value={search} onChange={setSearch} />
      </Field>
      <button
        type="button"
        disabled={busy}
        onClick={() => run(async () => setFound(await api.findContacts(search)))}
      >
        {say('Search')}
      </button>
      <Select
        label={say('Recipient')}
        value={contact}
        options={[
          ['', say('Choose recipient')],
          ...(isListed ? [] : [[contact, text('contact_label') || contact] as const]),
          ...people,
        ]}
        onChange={(id) => {
          const one = found.find((other) => other.id === id);
          const label = one ? one.name || one.phone : id ? text('contact_label') : '';
          onChange({ contact_id: id, contact_label: label });
        }}
      />
      <Select
        label={say('Approved template')}
        value={template}
        options={[
          ['', say('Choose template')],
          ...templates.map(({ name, language }) => [`${name}|${language}`, joined(name, language)] as const),
        ]}
        onChange={(pair) => {
          const [template_name = '', template_language = 'he'] = pair.split('|');
          onChange({ template_name, template_language });
        }}
      />
      <TextArea
        label={say('Template values in order — one per line')}
        value={asList(data.template_params).map(asText).join('\n')}
        onChange={(values) => onChange({ template_params: values.split('\n') })}
      />
    </>
  );
}
