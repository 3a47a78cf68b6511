import { messageOf } from '../../../../shared/error-mark.ts';
import { route } from '../../../../shared/platform-path.ts';
import { useEffect } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { joined } from '../../../words/figures.ts';
import { t } from '../../../words/lookup.ts';
import {
  ColumnsPicker,
  Dialog,
  ErrorLine,
  Field,
  formatPlatformTime,
  HelpTip,
  isApproved,
  Loaded,
  Ltr,
  Options,
  Table,
  TextInput,
  Tick,
  ToneBadge,
  useDialogSubject,
  useOneAction,
  UserText,
  useWorkingCopy,
  type Column,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';
import { EMPTY_REPLY_RULE, keywordsIn, type ReplyRule, type ReplyRuleEvent } from './reply-rule-records.ts';

export default function WhatsAppReplyRules() {
  const { say, lang } = useI18n();
  const { api } = useAudience();
  const read = useRead('rules', api.replyRules);
  const [edited, setEdited] = useDialogSubject<ReplyRule>();
  const [removed, setRemoved] = useDialogSubject<ReplyRule>();
  const actions: Record<string, string> = {
    unsubscribe: say('Unsubscribe'),
    add_to_list: say('Add to list'),
    workflow: say('Start workflow'),
  };
  const events: Record<string, string> = {
    rule_saved: say('Rule saved'),
    rule_deleted: say('Rule deleted'),
    unsubscribed: say('Unsubscribed'),
    list_joined: say('Added to list'),
    list_unchanged: say('Not added — already a member or ineligible'),
    workflow_started: say('Workflow started'),
    workflow_existing: say('Workflow already exists'),
    workflow_unavailable: say('Workflow unavailable or contact opted out'),
  };
  const refresh = () => read.reload({ quiet: true });

  const state = ({ enabled }: ReplyRule) => (
    <ToneBadge tone={enabled ? 'green' : 'default'}>{enabled ? say('Enabled') : say('Disabled')}</ToneBadge>
  );
  const remove = (rule: ReplyRule) => (
    <button type="button" className="ghost tiny-btn" onClick={() => setRemoved(rule)}>
      {say('Delete')}
    </button>
  );
  const columns: Column<ReplyRule>[] = [
    {
      id: 'name',
      label: say('Rule'),
      sortValue: ({ name }) => name,
      stack: true,
      cell: (rule) => (
        <>
          <UserText text={rule.name} namesRow />
          {state(rule)}
        </>
      ),
    },
    {
      id: 'words',
      label: say('Keywords'),
      sortValue: ({ keywords }) => keywords.join(', '),
      cell: ({ keywords }) => <UserText text={keywords.join(', ')} />,
    },
    {
      id: 'action',
      label: say('Action'),
      sortValue: ({ action }) => actions[action] ?? action,
      cell: ({ action }) => actions[action] ?? action,
    },
    {
      id: 'manage',
      label: say('Manage'),
      isButtons: true,
      cell: (rule) => (
        <>
          <button type="button" className="ghost tiny-btn" onClick={() => setEdited(rule)}>
            {say('Edit')}
          </button>
          {remove(rule)}
        </>
      ),
    },
  ];
  const details = ({ detail: { name, rule, phone, actor, text } }: ReplyRuleEvent) => (
    <>
      <UserText text={name || rule} /> {phone && <Ltr text={phone} />} <UserText text={actor} />{' '}
      <UserText text={text} />
    </>
  );
  const eventColumns: Column<ReplyRuleEvent>[] = [
    {
      id: 'time',
      label: say('Time'),
      sortValue: ({ created_at }) => created_at,
      cell: ({ created_at }) => formatPlatformTime(created_at, lang),
    },
    {
      id: 'action',
      label: say('Action'),
      sortValue: ({ event_type }) => events[event_type] ?? event_type,
      cell: ({ event_type }) => events[event_type] ?? event_type,
    },
    {
      id: 'details',
      label: say('Details'),
      sortValue: ({ detail }) => detail.name || detail.rule,
      cell: details,
    },
  ];

  return (
    <section className="ns-stack" aria-label={say('WhatsApp reply rules')}>
      <div className="ns-row">
        <p className="aud-intro muted">
          {say(
            'Keywords trigger an action on an incoming message. הסר, STOP and UNSUBSCRIBE always opt out before any other rule. Opt-out stops future marketing from this business, including queued campaigns.',
          )}
        </p>
        <HelpTip label={say('More information')}>
          {say('Opt-out rules take priority. Otherwise the first matching rule runs, in creation order.')}
        </HelpTip>
        <ColumnsPicker tableId="reply-rules" columns={columns} />
        <button type="button" className="primary" onClick={() => setEdited(EMPTY_REPLY_RULE)}>
          {say('New rule')}
        </button>
      </div>
      {read.data && read.error !== undefined && <ErrorLine text={messageOf(read.error)} onRetry={refresh} />}
      <Loaded read={read}>
        {(answer) => (
          <>
            <Table
              label={say('Reply rules')}
              tableId="reply-rules"
              rows={answer.rules}
              onOpen={(rule) => setEdited(rule)}
              empty={say('No rules yet')}
              columns={columns}
              narrowRow={{
                title: ({ name }) => <UserText text={name} />,
                sub: (rule) => (
                  <>
                    {state(rule)} {actions[rule.action] ?? rule.action}
                    <br />
                    <UserText text={rule.keywords.join(', ')} />
                  </>
                ),
                button: remove,
              }}
            />
            <details className="aud-fields">
              <summary>{say('Rule and opt-out history')}</summary>
              <div className="ns-row">
                <button type="button" className="ghost" onClick={refresh}>
                  {say('Refresh')}
                </button>
                <HelpTip label={say('More information')}>
                  {say(
                    'Rule changes, opt-outs and actions triggered by replies. Campaign history contains sending and delivery details; Conversations contains replies.',
                  )}
                </HelpTip>
                <ColumnsPicker tableId="reply-events" columns={eventColumns} />
              </div>
              <Table
                label={say('Rule and opt-out history')}
                tableId="reply-events"
                rows={answer.events}
                empty={say('No recorded actions yet.')}
                columns={eventColumns}
                narrowRow={{
                  title: ({ event_type }) => events[event_type] ?? event_type,
                  sub: (event) => (
                    <>
                      {formatPlatformTime(event.created_at, lang)} · {details(event)}
                    </>
                  ),
                }}
              />
            </details>
          </>
        )}
      </Loaded>
      {edited && (
        <RuleDialog
          rule={read.data?.rules.find(({ id }) => id === edited.id) ?? edited}
          onClose={() => setEdited(undefined)}
          onSaved={async () => {
            setEdited(undefined);
            await refresh();
          }}
        />
      )}
      {removed && (
        <RemoveDialog
          rule={removed}
          onClose={() => setRemoved(undefined)}
          onRemoved={async () => {
            setRemoved(undefined);
            await refresh();
          }}
        />
      )}
    </section>
  );
}

interface RuleDialogProps {
  rule: ReplyRule;
  onClose(): void;
  onSaved(): void;
}

function RuleDialog({ rule, onClose, onSaved }: RuleDialogProps) {
  const { say } = useI18n();
  const { api, lists, dashboard } = useAudience();
  const { senders = [], workflows = [] } = dashboard.data ?? {};
  const formOf = (one: ReplyRule) => ({ ...one, words: one.keywords.join('\n') });
  const copy = useWorkingCopy(
    useScreen().copyOf('reply rule', rule.id, route`/api/audience/reply-rules#${rule.id}`),
    () => formOf(rule),
  );
  const { set, mergeRecord } = copy;
  useEffect(() => void mergeRecord(formOf(rule)), [rule, mergeRecord]);
  const { words, ...form } = copy.value;
  const { busy, error, setError, run } = useOneAction();
  const needsTarget = form.action === 'add_to_list' || form.action === 'workflow';
  const targets = form.action === 'add_to_list' ? lists : workflows.filter(isApproved);

  /** Whether the rule's phone number is gone. It stays listed, or the rule would seem to apply to any phone number. */
  const isUnknownNumber = !!form.phone_number_id && !senders.some((one) => one.id === form.phone_number_id);

  /** A field's value in the words of the form. */
  function sayValue(field: string, value: unknown): string {
    if (typeof value === 'boolean') return value ? '✓' : '–';
    const key = String(value);
    const known: Record<string, string | undefined> = {
      match_mode: key === 'exact' ? say('Entire message matches') : say('Message contains phrase'),
      phone_number_id: key ? senders.find(({ id }) => id === key)?.phone : say('All business numbers'),
      action:
        { unsubscribe: say('Unsubscribe'), add_to_list: say('Add to list') }[key] ?? say('Start workflow'),
      target_id: [...lists, ...workflows].find(({ id }) => id === key)?.name,
    };
    return known[field] ?? key;
  }
  function save() {
    if (!form.name.trim() || !words.trim()) return setError(say('Enter a name and at least one word.'));
    if (!form.action) return setError(say('Choose what happens.'));
    if (needsTarget && !targets.some(({ id }) => id === form.target_id))
      return setError(say('Choose a target for the action.'));
    const names: Record<string, string> = {
      ...{ name: say('Rule name'), words: say('Keywords'), match_mode: say('Match') },
      ...{ phone_number_id: say('Receiving number'), action: say('Action'), target_id: say('Action target') },
    };
    return run(async () => {
      const outcome = await saveOver(copy, {
        async read() {
          if (!rule.id) return formOf(rule);
          const now = (await api.replyRules()).rules.find(({ id }) => id === rule.id);
          if (!now) throw new Error(t('seen_gone')); // saving would bring the deleted rule back
          return formOf(now);
        },
        write: ({ words: typed, ...next }) => api.saveReplyRule({ ...next, keywords: keywordsIn(typed) }),
        nameOf: (field) => names[field] ?? say('Enabled'),
        sayValue,
      });
      if (!outcome) return;
      copy.end();
      onSaved();
    });
  }
  function cancel() {
    copy.end();
    onClose();
  }
  return (
    <Dialog
      title={rule.id ? say('Edit rule') : say('New rule')}
      copy={copy}
      busy={busy}
      error={error}
      onClose={onClose}
      onSubmit={save}
      actions={
        <>
          <button type="button" disabled={busy} onClick={cancel}>
            {say('Cancel edit')}
          </button>
          <button type="submit" className="primary" disabled={busy}>
            {say('Save rule')}
          </button>
        </>
      }
    >
      <Field label={say('Rule name')}>
        <TextInput maxLength={120} value={form.name} onChange={(name) => set({ name })} />
      </Field>
      <Field label={say('Words or phrases — one per line')}>
        <textarea dir="auto" rows={3} value={words} onChange={({ target }) => set({ words: target.value })} />
      </Field>
      <Field label={say('Match')}>
        <select
          value={form.match_mode}
          onChange={({ target }) => set({ match_mode: target.value as ReplyRule['match_mode'] })}
        >
          <option value="exact">{say('Entire message matches')}</option>
          <option value="contains">{say('Message contains phrase')}</option>
        </select>
      </Field>
      <Field label={say('Receiving number')}>
        <select
          value={form.phone_number_id}
          onChange={({ target }) => set({ phone_number_id: target.value })}
        >
          <option value="">{say('All business numbers')}</option>
          {isUnknownNumber && <option value={form.phone_number_id}>{form.phone_number_id}</option>}
          <Options
            of={senders.map((one) => [one.id, joined(one.verified_name || one.account_alias, one.phone)])}
          />
        </select>
      </Field>
      <Field label={say('Action')}>
        <select
          value={form.action}
          onChange={({ target }) => set({ action: target.value as ReplyRule['action'], target_id: '' })}
        >
          {!form.action && <option value="">{say('Choose what happens')}</option>}
          <option value="unsubscribe">{say('Unsubscribe')}</option>
          <option value="add_to_list">{say('Add to list')}</option>
          <option value="workflow">{say('Start workflow')}</option>
        </select>
      </Field>
      {needsTarget && (
        <>
          <Field label={say('Action target')}>
            <select value={form.target_id} onChange={({ target }) => set({ target_id: target.value })}>
              <option value="">{say('Choose target')}</option>
              <Options of={targets.map(({ id, name }) => [id, name])} />
            </select>
          </Field>
          <p className="ns-faint">
            {form.action === 'workflow'
              ? say(
                  'The workflow starts at its wait-for-reply node without resending the opening template. Define subsequent steps in Workflows. One run per campaign recipient; later messages continue that conversation.',
                )
              : say(
                  'The target list’s join automations will run. This action never resubscribes an opted-out contact.',
                )}
          </p>
        </>
      )}
      <Tick label={say('Enabled')} checked={form.enabled} onChange={(enabled) => set({ enabled })} />
    </Dialog>
  );
}

interface RemoveDialogProps {
  rule: ReplyRule;
  onClose(): void;
  onRemoved(): void;
}

function RemoveDialog({ rule, onClose, onRemoved }: RemoveDialogProps) {
  const { say } = useI18n();
  const { api } = useAudience();
  const { copyOf } = useScreen();
  const { busy, error, run } = useOneAction();
  const remove = () =>
    run(async () => {
      await api.removeReplyRule(rule.id ?? '');
      endCopies(copyOf('reply rule', rule.id));
      onRemoved();
    });
  return (
    <Dialog
      title={say('Delete rule “{0}”?', [rule.name])}
      busy={busy}
      error={error}
      onClose={onClose}
      actions={
        <>
          <button type="button" data-autofocus disabled={busy} onClick={onClose}>
            {say('Cancel')}
          </button>
          <button type="button" className="danger" disabled={busy} onClick={remove}>
            {say('Delete rule')}
          </button>
        </>
      }
    >
      <p>{say('New replies will no longer trigger this rule. Its activity history is retained.')}</p>
    </Dialog>
  );
}
