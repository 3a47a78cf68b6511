// Dialogs that add contacts. Each stays open, with what was typed, until a contact was really added.
import type { ReactNode } from 'react';
import {
  type CopyState,
  Dialog,
  Field,
  Options,
  TextInput,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useScreen } from '../../runtime/index.ts';
import { useAudience, type ActionResult } from '../audience.ts';
import { useWords } from '../words.ts';
import { ContactImportFields } from './contact-import-fields.tsx';
import { importContactsToList, importMessage, isContactImportReady } from './contact-import.ts';
import { useContactImport } from './use-contact-import.ts';

interface Props {
  /** The list that is chosen at first. */
  list: string;
  onClose(): void;
}

export function AddContactDialog({ list: first, onClose }: Props) {
  const tx = useWords();
  const { api } = useAudience();
  const copy = useWorkingCopy(useScreen().copyOf('contact'), () => ({
    ...{ full_name: '', email: '', phone: '', list: first },
  }));
  const { set } = copy;
  const { list, ...form } = copy.value;

  async function add() {
    if (!(form.email + form.phone).trim()) throw new Error(tx('directory.contactHint'));
    await api.addContact({ ...form, list_ids: list ? [list] : [] });
  }
  return (
    <ActionDialog
      title={tx('panel.addContact')}
      submitLabel={tx('actions.add')}
      copy={copy}
      step={add}
      onClose={onClose}
    >
      <p className="muted">{tx('directory.contactHint')}</p>
      <Field label={tx('field.fullName')}>
        <TextInput data-autofocus value={form.full_name} onChange={(full_name) => set({ full_name })} />
      </Field>
      <Field label={tx('field.email')}>
        <TextInput type="email" dir="ltr" value={form.email} onChange={(email) => set({ email })} />
      </Field>
      <Field label={tx('field.whatsappPhone')}>
        <TextInput type="tel" dir="ltr" value={form.phone} onChange={(phone) => set({ phone })} />
      </Field>
      <ListField value={list} onChange={(id) => set({ list: id })} />
    </ActionDialog>
  );
}

export function ImportDialog({ list: first, onClose }: Props) {
  const tx = useWords();
  const speech = useI18n();
  const { api } = useAudience();
  const { copy, form, change } = useContactImport(useScreen().copyOf('import'), first);
  const { list } = form;

  async function add() {
    if (!list) throw new Error(tx('error.selectList'));
    return { message: importMessage(await importContactsToList(api, list, form), speech) };
  }
  return (
    <ActionDialog
      title={tx('panel.import')}
      submitLabel={tx('actions.import')}
      copy={copy}
      step={add}
      isReady={isContactImportReady(form)}
      onClose={onClose}
    >
      <ListField value={list} onChange={(id) => change({ ...form, list: id })} />
      <ContactImportFields value={form} onChange={change} />
    </ActionDialog>
  );
}

function ListField({ value, onChange }: { value: string; onChange(id: string): void }) {
  const tx = useWords();
  const { say } = useI18n();
  const { lists } = useAudience();
  return (
    <Field label={tx('field.list')}>
      <select value={value} onChange={({ target }) => onChange(target.value)}>
        <option value="">{say('Choose a list')}</option>
        <Options of={lists.map(({ id, name }) => [id, name])} />
      </select>
    </Field>
  );
}

interface ActionDialogProps {
  title: string;
  submitLabel: string;
  copy: CopyState;
  step(): Promise<ActionResult>;
  isReady?: boolean;
  onClose(): void;
  children: ReactNode;
}

/** A form in a dialog. Submitting it runs `step`, and closes the dialog if that succeeds. */
function ActionDialog(props: ActionDialogProps) {
  const { title, submitLabel, copy, step, isReady = true, onClose, children } = props;
  const tx = useWords();
  const { runInDialog } = useAudience();
  const { busy, error, run } = useOneAction();
  function end() {
    copy.end();
    onClose();
  }
  const submit = () => copy.send(async () => (await run(() => runInDialog(step))) && end());
  return (
    <Dialog
      title={title}
      copy={copy}
      busy={busy}
      error={error}
      onClose={onClose}
      onSubmit={submit}
      actions={
        <>
          <button type="button" disabled={busy} onClick={end}>
            {tx('directory.cancel')}
          </button>
          <button type="submit" className="primary" disabled={busy || !isReady}>
            {busy ? tx('status.loading') : submitLabel}
          </button>
        </>
      }
    >
      {children}
    </Dialog>
  );
}
