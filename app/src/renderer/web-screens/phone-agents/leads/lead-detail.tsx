import { route } from '../../../../shared/platform-path.ts';
import { useEffect, useState, type FormEvent } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import {
  EarlierChangesNote,
  Failure,
  Field,
  formatCount,
  formatPlatformTime,
  Icon,
  Options,
  TextInput,
  useConfirmDialog,
  useCopyOf,
  UserText,
  useWorkingCopy,
  type RunAction,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { LEAD_STAGES, statusWord, statusWords } from '../activity/statuses.ts';
import type { VoiceAgentProfile } from '../records.ts';
import { daysAheadAtNine, dueAtForSave, editorTimeZone, followUpForm } from './follow-up.ts';
import { leadTitle } from './lead-title.ts';
import { LeadFit } from './lead-fit.tsx';
import type { FollowUp, VoiceLead } from './records.ts';
import { leadsApi } from './requests.ts';

interface Props {
  lead: VoiceLead;
  setLead(lead: VoiceLead): void;
  profile: VoiceAgentProfile;
  busy: boolean;
  run: RunAction;
  /** Whether the flow has unsaved edits. */
  dirty: boolean;
  onBack(): void;
  onInspect(runId: string): unknown;
  /** Tells whether the follow-up has unsaved edits. */
  onDirty(isDirty: boolean): void;
}

/** What a caller has confirmed, how the business follows up, and how well the lead fits. */
export function LeadDetail(props: Props) {
  const { lead, setLead, profile, busy, run, dirty, onBack, onInspect, onDirty } = props;
  const speech = useI18n();
  const { say } = speech;
  const confirm = useConfirmDialog();
  const copy = useWorkingCopy(useCopyOf()('lead', lead.id, route`/api/voice-flows/leads/${lead.id}`), () =>
    followUpForm(lead),
  );
  const { value: form } = copy;
  const [notice, setNotice] = useState('');
  /** The next step that a recommendation has replaced. */
  const [replaced, setReplaced] = useState<string>();
  const title = leadTitle(lead.facts);
  const isChanged = !areSame(form, followUpForm(lead));
  useEffect(() => onDirty(isChanged), [isChanged]);

  function change(changes: Partial<FollowUp>) {
    copy.set(changes);
    setNotice('');
    setReplaced(undefined);
  }
  /** Shows the lead as the platform has it now. Text typed meanwhile stays. */
  function take(fresh: VoiceLead, sent: FollowUp) {
    setLead(fresh);
    copy.saved(sent, followUpForm(fresh));
  }

  const save = () =>
    run(async () => {
      setNotice(''); // removes the notice of the previous save
      let now = lead;
      const names: Record<string, string> = {
        ...{ status: say('Stage'), due_at: say('Follow-up due') },
        ...{ next_step: say('Next step'), notes: say('Business notes') },
      };
      const outcome = await saveOver(copy, {
        async read() {
          now = await leadsApi.lead(lead.id);
          return followUpForm(now);
        },
        async write(next) {
          const due_at = dueAtForSave(next.due_at, now.due_at);
          return leadsApi.save(now, { ...next, due_at });
        },
        nameOf: (field) => names[field] ?? field,
        sayValue: (field, value) => (field === 'status' ? statusWord(speech, String(value)) : String(value)),
      });
      if (!outcome) return;
      take(outcome.saved, outcome.value);
      setReplaced(undefined);
      setNotice(say('Follow-up saved.'));
    });
  const assess = () =>
    run(async () => {
      setNotice('');
      await leadsApi.assess(lead, profile);
      const fresh = await leadsApi.lead(lead.id);
      // unsaved edits keep the version on which they are based, so that saving them can't overwrite a newer follow-up
      const { status, next_step, due_at, notes, work_version } = lead;
      const base = isChanged && { status, next_step, due_at, notes, work_version };
      take({ ...fresh, ...base }, followUpForm(lead));
    });
  function recommend(next_step: string) {
    // a second press of the same recommendation would overwrite the step that "Undo" brings back
    if (next_step === form.next_step) return;
    change({ next_step });
    setReplaced(form.next_step);
  }
  async function leave() {
    const mayLeave =
      !isChanged ||
      (await confirm({
        title: say('Discard unsaved follow-up edits?'),
        confirmLabel: say('Discard'),
        cancelLabel: say('Keep editing'),
        danger: true,
        dedupeKey: 'follow-up',
      }));
    if (!mayLeave) return;
    copy.end();
    onDirty(false);
    onBack();
  }

  return (
    <div className="voice-page">
      <div className="voice-heading">
        <button type="button" className="ghost back-button" autoFocus disabled={busy} onClick={leave}>
          <Icon name="chevron" />
          {say('Back to workspace')}
        </button>
        <button type="button" disabled={busy} onClick={() => onInspect(lead.run_id)}>
          {say('Source conversation')}
        </button>
      </div>
      <header>
        <p className="ns-faint">{lead.simulated ? say('Simulated lead') : say('Confirmed caller enquiry')}</p>
        <h2>{title ? <UserText text={title} /> : say('Lead details')}</h2>
      </header>
      <dl className="voice-facts">
        {Object.entries(lead.facts).map(([key, fact]) => (
          <div key={key}>
            <dt>
              <UserText text={lead.field_labels[key] || key} />
            </dt>
            <dd dir="auto">{fact}</dd>
          </div>
        ))}
      </dl>
      <EarlierChangesNote copy={copy} />
      <FollowUpForm
        form={form}
        isChanged={isChanged}
        busy={busy}
        notice={notice}
        onChange={change}
        onSave={save}
      />
      <LeadFit
        lead={lead}
        profile={profile}
        busy={busy}
        dirty={dirty}
        hasNextStep={!!form.next_step}
        onAssess={assess}
        onRecommend={recommend}
        onUndo={replaced === undefined ? undefined : () => change({ next_step: replaced })}
      />
      <History changes={lead.changes} />
    </div>
  );
}

const areSame = (one: FollowUp, other: FollowUp) => JSON.stringify(one) === JSON.stringify(other);

interface FormProps {
  form: FollowUp;
  isChanged: boolean;
  busy: boolean;
  notice: string;
  onChange(changes: Partial<FollowUp>): void;
  onSave(): unknown;
}

function FollowUpForm({ form, isChanged, busy, notice, onChange, onSave }: FormProps) {
  const speech = useI18n();
  const { say } = speech;
  const [isHalfTyped, setHalfTyped] = useState(false);
  const words = statusWords(speech);

  function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    // the browser reports a half-typed time as empty, and saving would clear it
    const half = [...event.currentTarget.elements].find(
      (field) => field instanceof HTMLInputElement && field.validity.badInput,
    );
    setHalfTyped(!!half);
    if (half) (half as HTMLInputElement).focus();
    else if (!busy && isChanged) onSave();
  }

  return (
    <form className="ns-card voice-follow-up" noValidate onSubmit={submit}>
      <div className="voice-heading">
        <h3>{say('What happens next?')}</h3>
        {isChanged && <span className="ns-badge warn">{say('Unsaved changes')}</span>}
      </div>
      <div className="web-grid">
        <Field label={say('Stage')}>
          <select value={form.status} onChange={({ target }) => onChange({ status: target.value })}>
            <Options of={LEAD_STAGES.map((stage) => [stage, words[stage]])} />
          </select>
        </Field>
        <Field
          label={
            <>
              {say('Follow-up due')} · <bdi>{editorTimeZone().replaceAll('_', ' ')}</bdi>
            </>
          }
        >
          <TextInput
            type="datetime-local"
            value={form.due_at}
            onChange={(due_at) => {
              setHalfTyped(false);
              onChange({ due_at });
            }}
          />
        </Field>
      </div>
      <div className="ns-row">
        <button type="button" className="web-chip" onClick={() => onChange({ due_at: daysAheadAtNine(1) })}>
          {say('Tomorrow at 09:00')}
        </button>
        <button type="button" className="web-chip" onClick={() => onChange({ due_at: daysAheadAtNine(7) })}>
          {say('In one week')}
        </button>
        {form.due_at && (
          <button type="button" className="web-chip" onClick={() => onChange({ due_at: '' })}>
            {say('Clear date')}
          </button>
        )}
      </div>
      <p className="ns-faint">
        {say('This is a work-queue deadline; it does not schedule a call or message to the customer.')}
      </p>
      <Field label={say('Next step')}>
        <textarea
          dir="auto"
          rows={2}
          maxLength={2000}
          placeholder={say('What would move this enquiry forward?')}
          value={form.next_step}
          onChange={({ target }) => onChange({ next_step: target.value })}
        />
      </Field>
      <Field label={say('Business notes')}>
        <textarea
          dir="auto"
          rows={3}
          maxLength={8000}
          value={form.notes}
          onChange={({ target }) => onChange({ notes: target.value })}
        />
      </Field>
      <Failure>{isHalfTyped && say('Enter a complete date or time.')}</Failure>
      <div className="ns-row">
        <button type="submit" className="primary" disabled={busy || !isChanged}>
          {say('Save follow-up')}
        </button>
        {notice && <span role="status">{notice}</span>}
      </div>
    </form>
  );
}

function History({ changes }: Pick<VoiceLead, 'changes'>) {
  const speech = useI18n();
  const { say, lang } = speech;
  return (
    <details>
      <summary>
        {say('Follow-up history')} · {formatCount(changes.length, lang)}
      </summary>
      <ol className="web-rows voice-history">
        {changes.map(({ version, created_at, change }) => (
          <li key={version}>
            <div className="set-text">
              <p className="panel-row-line">
                {formatPlatformTime(created_at, lang)} · {say('Version {0}', [version])}
              </p>
              <p>
                <strong>{statusWord(speech, change.status)}</strong>
                {' · '}
                {change.next_step ? <UserText text={change.next_step} /> : say('No next step')}
              </p>
              {change.due_at && (
                <p>
                  {say('Due:')} {formatPlatformTime(change.due_at, lang)}
                </p>
              )}
              {change.notes && <p dir="auto">{change.notes}</p>}
            </div>
          </li>
        ))}
      </ol>
    </details>
  );
}
