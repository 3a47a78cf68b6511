// Who looks after a contract, and the team's notes on it. Typed text stays when the contract is read again.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { isSame } from '../../../controls/working-copy.ts';
import { button, field, h, input, livePart, select, textarea, toast } from '../../kits/making/index.ts';
import { dateInput, keptSection, muted, numberInput } from '../parts.ts';
import type { Contract } from '../records.ts';
import type { Assignee } from '../routes.ts';
import { saveOrAsk } from '../save-or-ask.ts';
import type { Shell } from '../shell.ts';
import { isActive } from '../code-names.ts';
import { t } from '../words.ts';

/** The members to choose from. The current assignee stays a choice, even if the list couldn't be read. */
export function assigneeChoices(people: readonly Assignee[], present: string) {
  const isMissing = present && !people.some(({ user_id }) => user_id === present);
  return [
    { value: '', label: t('Unassigned') },
    ...people.map(({ user_id, email }) => ({ value: user_id, label: email || user_id })),
    ...(isMissing ? [{ value: present, label: present }] : []),
  ];
}

/** The contract's values as the form shows them. */
const fieldsOf = ({ folder, tags, management: { notes, follow_up, assignee_id } }: Contract) => ({
  owner: assignee_id,
  folder,
  tags: tags.join(', '),
  followUp: follow_up,
  notes,
});

const wordsIn = (text: string) =>
  text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);

/** The form's values as they are sent to the platform. */
const valuesOf = ({ folder, tags, notes, followUp, owner }: ReturnType<typeof fieldsOf>) => ({
  folder: folder.trim(),
  tags: wordsIn(tags),
  notes,
  follow_up: followUp,
  assignee_id: owner,
});

export function managementSection(shell: Shell, shown: () => Contract) {
  const { api } = shell;
  let form: ReturnType<typeof buildForm> | undefined;

  function buildForm(people: Assignee[]) {
    const disabled = !shell.canEdit();
    const before = fieldsOf(shown());
    const owner = select(assigneeChoices(people, before.owner), before.owner, { disabled });
    const folder = input({ value: before.folder, maxLength: 120, disabled });
    const tags = input({ value: before.tags, disabled });
    const followUp = dateInput(before.followUp, () => {}, { disabled });
    const notes = textarea({ value: before.notes, maxLength: 20_000, disabled });
    const given = () =>
      valuesOf({
        folder: folder.value,
        tags: tags.value,
        notes: notes.value,
        followUp: followUp.value,
        owner: owner.value,
      });

    /** Fills the form with the contract's current values, except for fields that the owner has begun to change. */
    const fillIn = () => kept.mergeRecord(fieldsOf(shown()));

    const save = () =>
      kept.save(async () => {
        let isSaved = false;
        await shell.attempt(async () => {
          const { id, management_revision } = shown();
          const [pressed, before] = [given(), valuesOf(fieldsOf(shown()))];
          // only these changes belong to this save; what is typed from now on waits for the next one
          const own = Object.entries(pressed).filter(
            ([key, value]) => !isSame(value, Reflect.get(before, key)),
          );
          async function write(revision: number, values = pressed) {
            await api.saveManagement(id, { ...values, revision });
            isSaved = true;
            toast(t('Changes saved'), 'ok');
          }
          await saveOrAsk(shell, () => write(management_revision), {
            newer: () => api.contract(id),
            mine: (newer) =>
              write(newer.management_revision, {
                ...valuesOf(fieldsOf(newer)),
                ...Object.fromEntries(own),
              }),
            merge: (newer) => kept.mergeRecord(fieldsOf(newer)),
            copy: kept,
            theirs: (newer) => kept.mergeRecord(fieldsOf(newer)),
          });
          await shell.refreshDetail();
        });
        return isSaved;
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
    const kept = keepFields(node, {
      ...shell.ctx.host.copyOf(
        'contract',
        `${shown().id}/management`,
        route`/api/contracts/envelopes/${shown().id}`,
      ),
      fields: { owner, folder, tags, followUp, notes },
    });
    node.prepend(earlierChangesNote(kept, kept.fill) ?? '');
    return { node, fillIn };
  }

  let known = shown().reminder_days;
  const days = numberInput(known, 0, 30, () => {});
  const saveReminders = () =>
    keptDays.save(() =>
      shell.attempt(async () => {
        await api.setReminders(shown().id, Number(days.value));
        toast(t('Changes saved'), 'ok');
        await shell.refreshDetail();
      }),
    );

  const reminders = livePart(
    '',
    () => [isActive(shown()) && shell.canSend(), known],
    () => {
      if (!isActive(shown()) || !shell.canSend()) return null;
      return h(
        '.ct-inline',
        field(
          t('Automatic reminder interval in days (0 to pause)'),
          days,
          t('Changes apply to future reminders. A message already queued may still be sent.'),
        ),
        button(t('Update reminders'), saveReminders, { kind: 'plain', small: true }),
      );
    },
  );
  const keptDays = keepFields(reminders.node, {
    ...shell.ctx.host.copyOf(
      'contract',
      `${shown().id}/reminders`,
      route`/api/contracts/envelopes/${shown().id}`,
    ),
    fields: { days },
  });
  const node = keptSection(
    shell.state,
    `${shown().id} management`,
    t('Organization and internal follow-up'),
    async (body) => {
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
    },
  );
  return {
    node,
    update() {
      form?.fillIn();
      const now = shown().reminder_days;
      if (now !== known) keptDays.mergeRecord({ days: String((known = now)) });
      reminders.update();
    },
  };
}
