// The term and the obligations that a document sets. Only the team sees them; the other side is told nothing.
import { route } from '../../../../shared/platform-path.ts';
import { localTimeZone } from '../../../../shared/zoned-time.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { button, field, h, input, livePart, select, textarea, toast } from '../../kits/making/index.ts';
import { plainDate } from '../dates.ts';
import { newId } from '../editor/state.ts';
import { check, dateInput, keptSection, muted, numberInput, textInput } from '../parts.ts';
import type { Contract } from '../records.ts';
import type { Assignee, Obligation, Tracking, TrackingSettings } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { lifecycleState } from '../code-names.ts';
import { saveOrAsk } from '../save-or-ask.ts';
import { t } from '../words.ts';
import { assigneeChoices } from './management.ts';

const MOST_OBLIGATIONS = 100;

const defaults = (): TrackingSettings => ({
  start_mode: 'date',
  effective_date: '',
  end_date: '',
  duration_months: 0,
  renewal: 'none',
  notice_days: 0,
  reminder_days: 30,
  terminated_on: '',
  timezone: localTimeZone(),
  notify_owner: false,
  obligations: [],
});

const STARTS = { date: 'On a specific date', signature: 'On the last signature date' };
const RENEWALS = {
  none: 'No renewal',
  manual: 'By new agreement',
  automatic: 'Automatic renewal under the contract',
};
const DUTIES = { open: 'Open', done: 'Done', waived: 'Waived' };

const optionsOf = (words: Record<string, string>) =>
  Object.entries(words).map(([value, word]) => ({ value, label: t(word) }));

/** The form is built once. It only changes when it is saved, or when the owner accepts what somebody else has saved. */
export function trackingSection(shell: Shell, shown: () => Contract): HTMLElement {
  return keptSection(
    shell.state,
    `${shown().id} lifecycle`,
    t('Contract term and obligations'),
    async (body) => {
      const { api } = shell;
      const { id, workspace_id } = shown();
      const [record, people] = await Promise.all([
        api.tracking(id),
        shell.canEdit() ? api.assignees(workspace_id).catch(() => []) : [],
      ]);
      const show = (now: Tracking) =>
        body.replaceChildren(
          muted(
            t(
              'Internal tracking of document terms. This does not amend or extend the contract, or send cancellation to the other party. The signing deadline is set separately when sending.',
            ),
          ),
          trackingForm(shell, id, now, people, show),
        );
      show(record);
    },
  );
}

function trackingForm(
  shell: Shell,
  id: string,
  first: Tracking,
  people: Assignee[],
  showNewer: (record: Tracking) => void,
): HTMLElement {
  let record = first;
  const copy = openCopy<TrackingSettings>(
    shell.ctx.host.copyOf('contract', `${id}/tracking`, route`/api/contracts/envelopes/${id}`),
    {
      ...defaults(),
      ...record.settings,
    },
  );
  const settings = structuredClone(copy.value());
  const note = () => copy.change(structuredClone(settings));
  const disabled = !shell.canEdit();

  const term = livePart(
    'ct-term',
    () => record,
    () => {
      const dates: [string, string][] = [
        ['Effective date', record.effective_date],
        ['Contract end date', record.end_date],
        ['Cancellation notice deadline', record.notice_date],
      ];
      return [
        h('strong', lifecycleState(record.state)),
        dates.map(([word, date]) => date && h('span', `${t(word)}: ${plainDate(date)}`)),
      ];
    },
  );

  type TextKey = 'effective_date' | 'end_date' | 'terminated_on';
  const date = (key: TextKey, label: string) =>
    field(
      t(label),
      dateInput(settings[key], (value) => (settings[key] = value), { disabled }),
    );
  const number = (key: 'duration_months' | 'notice_days' | 'reminder_days', label: string, most: number) =>
    field(
      t(label),
      numberInput(settings[key], 0, most, (value) => (settings[key] = value), { disabled }),
    );
  const choice = (key: 'start_mode' | 'renewal', label: string, words: Record<string, string>) => {
    const box = select(optionsOf(words), settings[key], { disabled });
    box.onchange = () => {
      settings[key] = box.value;
      showFitting();
    };
    return field(t(label), box);
  };

  const effective = date('effective_date', 'Effective date');
  const notice = number('notice_days', 'Notice days before term end', 3650);
  const remindBefore = number('reminder_days', 'Days before a milestone to remind', 365);
  function showFitting() {
    effective.hidden = settings.start_mode !== 'date';
    notice.hidden = settings.renewal === 'none';
    remindBefore.hidden = !settings.notify_owner;
  }
  showFitting();

  const isUnavailable = !record.reminders_available;
  const notify = check(
    settings.notify_owner,
    t('Internal email reminders to the owner after signing'),
    (on) => {
      settings.notify_owner = on;
      showFitting();
    },
    { disabled: disabled || (isUnavailable && !settings.notify_owner) },
  );

  const list = h('.ns-stack');
  const add = button(t('Add obligation'), addObligation, { kind: 'plain', icon: 'plus', small: true });
  const rows = liveRows<Obligation>(list, (duty) => ({ row: obligationCard(duty) }), add);
  function showObligations() {
    rows.show(settings.obligations);
    add.disabled = settings.obligations.length >= MOST_OBLIGATIONS;
  }
  function addObligation() {
    const duty = { id: newId(), title: '', due_date: '', status: 'open', assignee_id: '', notes: '' };
    settings.obligations.push(duty);
    showObligations();
    list.lastElementChild?.querySelector('input')?.focus();
  }

  function obligationCard(duty: Obligation): HTMLElement {
    const assignee = select(assigneeChoices(people, duty.assignee_id), duty.assignee_id, { disabled });
    assignee.onchange = () => (duty.assignee_id = assignee.value);
    const status = select(optionsOf(DUTIES), duty.status, { disabled });
    status.onchange = () => (duty.status = status.value);
    const notes = textarea({ rows: 2, maxLength: 3000, value: duty.notes, disabled });
    notes.oninput = () => (duty.notes = notes.value);
    return h(
      '.ns-card.ns-stack',
      field(
        t('Obligation'),
        textInput(duty.title, (value) => (duty.title = value), { maxLength: 200, disabled }),
      ),
      h(
        '.ct-fields',
        field(
          t('Due date'),
          dateInput(duty.due_date, (value) => (duty.due_date = value), { disabled }),
        ),
        field(t('Assignee'), assignee),
        field(t('Status'), status),
      ),
      field(t('Notes'), notes),
      !disabled &&
        h(
          'div',
          button(
            t('Remove'),
            () => {
              settings.obligations = settings.obligations.filter((one) => one !== duty);
              showObligations();
            },
            { small: true },
          ),
        ),
    );
  }
  showObligations();

  const save = () => copy.send(() => shell.attempt(write));
  async function write() {
    let sent = settings;
    let laidOver: Tracking | undefined;
    const over = ({ revision }: Tracking) =>
      shell.api.saveTracking(id, (sent = structuredClone(settings)), revision);
    const saved = await saveOrAsk(shell, () => over(record), {
      newer: () => shell.api.tracking(id),
      mine: over,
      copy,
      merge(newer) {
        laidOver = newer;
        copy.mergeRecord({ ...defaults(), ...newer.settings });
        Object.assign(settings, structuredClone(copy.value()));
      },
      theirs: showNewer,
    });
    if (saved) {
      record = saved;
      copy.saved(sent);
      toast(t('Tracking details saved'), 'ok');
      term.update();
    }
    if (laidOver) showNewer(saved ?? laidOver); // builds the form anew, with the merged values
  }

  const zone = input({ value: settings.timezone, disabled, dir: 'ltr' });
  zone.oninput = () => (settings.timezone = zone.value);
  const form = h(
    '.ns-stack',
    { oninput: note, onchange: note, onclick: note },
    term.node,
    h(
      '.ct-fields.ct-tracking',
      choice('start_mode', 'Term starts', STARTS),
      effective,
      date('end_date', 'End date (inclusive)'),
      number('duration_months', 'Or duration in months (0 for no limit)', 1200),
      choice('renewal', 'Renewal terms in the document', RENEWALS),
      notice,
      field(t('Time zone'), zone),
      date('terminated_on', 'Actual termination date (if agreed)'),
      remindBefore,
    ),
    notify,
    isUnavailable && muted(t('Email reminders are currently unavailable.')),
    h('h4', t('Obligations to fulfill')),
    list,
    !disabled &&
      h('.ns-row', add, button(t('Save contract tracking'), save, { kind: 'primary', small: true })),
  );
  return h(
    '.ns-stack',
    earlierChangesNote(copy, () => showNewer(record)),
    form,
  );
}
