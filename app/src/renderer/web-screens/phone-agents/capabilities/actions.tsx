import { Field, Options, ParsedInput, Switch, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { PanelSection } from '../panel-section.tsx';
import { ItemCards } from '../settings/item-cards.tsx';
import { LongText, WholeNumber } from '../settings/text-fields.tsx';
import { readWords } from '../typed-values.ts';
import { ConnectionChoice } from './connection-choice.tsx';
import { MoneyLimitInput } from './money-limit.tsx';
import {
  newAction,
  newParameter,
  type CapabilityAction,
  type Named,
  type OperationParameter,
} from './records.ts';

const MOST_PARAMETERS = 12;
const runs = { least: 1, most: Number.MAX_SAFE_INTEGER };

interface ActionsProps {
  actions: CapabilityAction[];
  endpoints: Named[];
  currencies: string[];
  onChange(actions: CapabilityAction[]): void;
}

/** What the agent may do during a call, and up to which limits. */
export function ActionPermissions({ actions, endpoints, currencies, onChange }: ActionsProps) {
  const { say } = useI18n();
  return (
    <PanelSection
      title={say('Actions the agent can perform')}
      text={say(
        'Each action requires a supporting business connection. The agent checks eligibility, reads the details and asks for confirmation. Amounts are in normal currency units, such as $50.',
      )}
    >
      <ItemCards
        items={actions}
        idOf={({ id }) => id}
        nameOf={({ id, name }) => name || id}
        addLabel={say('Add action permission')}
        removeLabel={say('Remove permission')}
        onAdd={() => onChange([...actions, newAction()])}
        onRemove={(_, at) => onChange(actions.toSpliced(at, 1))}
      >
        {(action, at) => (
          <Permission
            action={action}
            endpoints={endpoints}
            currencies={currencies}
            onChange={(changes) => onChange(actions.with(at, { ...action, ...changes }))}
          />
        )}
      </ItemCards>
    </PanelSection>
  );
}

interface PermissionProps extends Pick<ActionsProps, 'endpoints' | 'currencies'> {
  action: CapabilityAction;
  onChange(changes: Partial<CapabilityAction>): void;
}

function Permission({ action, endpoints, currencies, onChange }: PermissionProps) {
  const { say } = useI18n();
  const { currency } = action;
  const limit = (key: 'max_amount_minor' | 'customer_daily_minor' | 'daily_minor', label: string) => (
    <MoneyLimitInput
      label={label}
      currency={currency}
      amount={action[key]}
      onChange={(amount) => onChange({ [key]: amount })}
    />
  );
  return (
    <div className="voice-part">
      <div className="web-grid">
        <Field label={say('Action name')}>
          <TextInput value={action.name} onChange={(name) => onChange({ name })} />
        </Field>
        <Field label={say('Action type')} className="web-long">
          <select
            value={action.kind}
            onChange={({ target }) =>
              onChange({
                kind: target.value as CapabilityAction['kind'],
                requires_verification: true,
                parameters: [],
              })
            }
          >
            <option value="credit">{say('Business credit')}</option>
            <option value="refund">{say('Refund original payment')}</option>
            <option value="operation">{say('Other business operation')}</option>
          </select>
        </Field>
        <ConnectionChoice
          endpoints={endpoints}
          value={action.endpoint}
          onChange={(endpoint) => onChange({ endpoint })}
        />
      </div>
      <LongText
        label={say('Eligibility policy')}
        value={action.description}
        onChange={(description) => onChange({ description })}
      />
      {action.kind === 'operation' ? (
        <OperationDetailsEditor action={action} onChange={onChange} />
      ) : (
        <div className="web-grid">
          <Field label={say('Currency')}>
            <select value={currency} onChange={({ target }) => onChange({ currency: target.value })}>
              <Options of={[...new Set([...currencies, currency])].map((code) => [code, code])} />
            </select>
          </Field>
          {limit('max_amount_minor', say('Maximum per action'))}
          {limit('customer_daily_minor', say('Customer daily maximum'))}
          {limit('daily_minor', say('Business daily maximum'))}
        </div>
      )}
      <p className="ns-faint">
        <code dir="ltr">{action.id}</code>
      </p>
    </div>
  );
}

interface OperationProps {
  action: CapabilityAction;
  onChange(changes: Partial<CapabilityAction>): void;
}

function OperationDetailsEditor({ action, onChange }: OperationProps) {
  const { say } = useI18n();
  const { parameters = [], max_daily_runs = 100, max_caller_daily_runs = 5 } = action;
  const isVerified = action.requires_verification !== false;
  const setParameters = (next: OperationParameter[]) => onChange({ parameters: next });
  return (
    <>
      <Switch
        label={say('Require customer verification before this action')}
        checked={isVerified}
        onChange={(requires_verification) => onChange({ requires_verification })}
      />
      <p className="ns-faint">
        {say(
          'Without verification, any caller can use this permission. Conversational confirmation is not identity verification.',
        )}
      </p>
      <div className="web-grid">
        <WholeNumber
          {...runs}
          label={say('Business daily operation limit')}
          value={max_daily_runs}
          onChange={(most) => onChange({ max_daily_runs: most })}
        />
        <WholeNumber
          {...runs}
          label={isVerified ? say('Customer daily limit') : say('Per-call limit')}
          value={max_caller_daily_runs}
          onChange={(most) => onChange({ max_caller_daily_runs: most })}
        />
      </div>
      <h3>{say('Details required for this action')}</h3>
      <ItemCards
        items={parameters}
        // the position is the id, since the owner edits the keys
        idOf={(_, at) => at}
        nameOf={({ key, label }) => label || key}
        addLabel={say('Add detail')}
        removeLabel={say('Remove detail')}
        isFull={parameters.length >= MOST_PARAMETERS}
        onAdd={() => setParameters([...parameters, newParameter()])}
        onRemove={(_, at) => setParameters(parameters.toSpliced(at, 1))}
      >
        {(parameter, at) => (
          <Parameter
            parameter={parameter}
            onChange={(changes) => setParameters(parameters.with(at, { ...parameter, ...changes }))}
          />
        )}
      </ItemCards>
    </>
  );
}

interface ParameterProps {
  parameter: OperationParameter;
  onChange(changes: Partial<OperationParameter>): void;
}

function Parameter({ parameter, onChange }: ParameterProps) {
  const { say } = useI18n();
  const { key, label, description, required, choices = [] } = parameter;
  return (
    <div className="voice-part">
      <div className="web-grid">
        <Field label={say('Friendly label')}>
          <TextInput maxLength={100} value={label} onChange={(text) => onChange({ label: text })} />
        </Field>
        <Field label={say('Connection field key')}>
          <TextInput
            dir="ltr"
            className="web-ltr"
            maxLength={60}
            value={key}
            onChange={(text) => onChange({ key: text })}
          />
        </Field>
      </div>
      <Field label={say('Collection instruction')}>
        <TextInput maxLength={300} value={description} onChange={(text) => onChange({ description: text })} />
      </Field>
      <Field label={say('Allowed choices, comma-separated (optional)')}>
        <ParsedInput
          value={choices}
          parse={readWords}
          format={(list) => list.join(',')}
          onChange={(list) => onChange({ choices: list })}
        />
      </Field>
      <Switch
        label={say('Required')}
        checked={required !== false}
        onChange={(isOn) => onChange({ required: isOn })}
      />
    </div>
  );
}
