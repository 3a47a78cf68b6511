// Who looks after a contract, and what the team notes about it. What is being typed outlives every new reading.
import { button, field, h, input, livePart, select, textarea, toast } from '../../kits/making/index.ts';
import { dateInput, muted, numberInput, section } from '../parts.ts';
import type { Contract } from '../records.ts';
import type { Assignee } from '../routes.ts';
import { orChosen } from '../whose-version.ts';
import type { Shell } from '../shell.ts';
import { isActive } from '../tables.ts';
import { t } from '../words.ts';

/** The present one stays a choice, also when the list couldn't be read. */
export function assigneeChoices(people: readonly Assignee[], present: string) {
  const isMissing = present && !people.some(({ user_id }) => user_id === present);
  return [
    { value: '', label: t('Unassigned') },
    ...people.map(({ user_id, email }) => ({ value: user_id, label: email || user_id })),
    ...(isMissing ? [{ value: present, label: present }] : []),
  ];
}

interface Details {
  folder: string;
  tags: string[];
  notes: string;
  follow_up: string;
  assignee_id: string;
}

const detailsOf = ({ folder, tags, management: { notes, follow_up, assignee_id } }: Contract): Details => ({
  folder,
  tags,
  notes,
  follow_up,
  assignee_id,
});

const wordsIn = (text: string) =>
  text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);

export function managementSection(shell: Shell, shown: () => Contract) {
  const { api } = shell;
  let form: ReturnType<typeof buildForm> | undefined;

  function buildForm(people: Assignee[]) {
    const disabled = !shell.canEdit();
    const owner = select(assigneeChoices(people, shown().management.assignee_id), '', { disabled });
    const folder = input({ maxLength: 120, disabled });
    const tags = input({ disabled });
    const followUp = dateInput('', () => {}, { disabled });
    const notes = textarea({ maxLength: 20_000, disabled });
    let revision = 0;
    /** What the platform has, as far as this form knows. */
    let known = '';
    const given = (): Details => ({
      folder: folder.value.trim(),
      tags: wordsIn(tags.value),
      notes: notes.value,
      follow_up: followUp.value,
      assignee_id: owner.value,
    });

    /**
     * Edits stay. So does the revision that they began with, if a colleague has changed something since: saving then
     * asks whose version stays. What came from this very form is no such change, also when its answer was lost.
     */
    function fillIn() {
      if (revision === shown().management_revision) return;
      const [there, here] = [detailsOf(shown()), JSON.stringify(given())];
      const isEdited = !!known && here !== known;
      if (isEdited && ![known, here].includes(JSON.stringify(there))) return;
      if (!isEdited) show(there);
      revision = shown().management_revision;
      known = JSON.stringify(there);
    }
    function show(details: Details) {
      owner.value = details.assignee_id;
      folder.value = details.folder;
      tags.value = details.tags.join(', ');
      followUp.value = details.follow_up;
      notes.value = details.notes;
    }
    fillIn();

    const save = () =>
      shell.attempt(async () => {
        const { id } = shown();
        const sent = given();
        async function write(over: number) {
          await api.saveManagement(id, { ...sent, revision: over });
          known = JSON.stringify(sent);
          toast(t('Changes saved'), 'ok');
        }
        await orChosen(shell, () => write(revision), {
          newer: () => api.contract(id),
          mine: ({ management_revision }) => write(management_revision),
          form: node,
          theirs(newer) {
            show(detailsOf(newer));
            known = JSON.stringify(given());
          },
        });
        await shell.refreshDetail();
      });
    const node = h(
      '.ns-stack',
      h(
        '.ct-fields',
        field(t('Case owner'), owner),
        field(t('Folder'), folder),
        field(t('Tags, separated by commas'), tags),
        field(t('Follow-up date'), followUp),
      ),
      field(t('Internal notes'), notes),
      !disabled && h('div', button(t('Save management details'), save, { kind: 'primary', small: true })),
    );
    return { node, fillIn };
  }

  let days = shown().reminder_days;
  let known = days;
  const saveReminders = () =>
    shell.attempt(async () => {
      await api.setReminders(shown().id, days);
      toast(t('Changes saved'), 'ok');
      await shell.refreshDetail();
    });

  const reminders = livePart(
    '',
    () => [isActive(shown()) && shell.canSend(), known],
    () => {
      if (!isActive(shown()) || !shell.canSend()) return null;
      const box = numberInput(days, 0, 30, (value) => (days = value));
      return h(
        '.ct-inline',
        field(
          t('Automatic reminder interval in days (0 to pause)'),
          box,
          t('Changes apply to future reminders. A message already queued may still be sent.'),
        ),
        button(t('Update reminders'), saveReminders, { kind: 'plain', small: true }),
      );
    },
  );
  const node = section(t('Organization and internal follow-up'), async (body) => {
    const people = shell.canEdit() ? await api.assignees(shown().workspace_id).catch(() => []) : [];
    form = buildForm(people);
    body.replaceChildren(
      muted(
        t(
          'These details are for your workspace team and are not sent to signers. The follow-up date appears in the follow-up filter; it does not send an automatic notification.',
        ),
      ),
      form.node,
      reminders.node,
    );
  });
  return {
    node,
    update() {
      form?.fillIn();
      const now = shown().reminder_days;
      if (now !== known) days = known = now;
      reminders.update();
    },
  };
}
