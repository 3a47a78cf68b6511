import { useState } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { Failure, Field, Options, TextInput, useCopyOf, useOneAction, useWorkingCopy } from '../kit/index.ts';
import { useI18n, useRead } from '../runtime/index.ts';
import type { MessageForm } from './message-form.ts';
import { noteOpenedDesign } from './opened-designs.ts';
import type { EmailDesign, MessageApi } from './requests.ts';

interface Props {
  value: MessageForm;
  /** Called with the fields of the chosen design. */
  onApply(content: EmailDesign['content']): void;
  api: MessageApi;
}

/** The owner's saved designs. */
export function EmailTemplateLibrary({ value, onApply, api }: Props) {
  const { say } = useI18n();
  const read = useRead('email designs', api.emailDesigns);
  const designs = read.data ?? [];
  const copy = useWorkingCopy(useCopyOf()('design'), () => ({ selectedId: '', name: '' }));
  const { selectedId, name } = copy.value;
  const [isConfirming, setConfirming] = useState(false);
  const { busy, error, run } = useOneAction();
  const selected = designs.find(({ id }) => id === selectedId);
  const canSave = !busy && !!name.trim();

  function choose(id: string) {
    setConfirming(false);
    const design = designs.find((one) => one.id === id);
    copy.set({ selectedId: id, ...(design && { name: design.name }) });
    if (!design) return;
    noteOpenedDesign();
    onApply(design.content);
  }

  const save = (updates?: EmailDesign) =>
    run(async () => {
      const { subject = '', body_html = '', body_text = '', email_options = {} } = value;
      const saved = await api.saveEmailDesign({
        ...{ name: name.trim(), subject, body_html, body_text, email_options },
        ...(updates && { id: updates.id, revision: updates.revision }),
      });
      read.put([saved, ...designs.filter(({ id }) => id !== saved.id)]);
      copy.mergeRecord({ selectedId: saved.id, name: saved.name });
    });

  const remove = ({ id }: EmailDesign) =>
    run(async () => {
      await api.removeEmailDesign(id);
      read.put(designs.filter((one) => one.id !== id));
      copy.discard();
      setConfirming(false);
    });

  const failure = error || (read.error !== undefined && messageOf(read.error));
  return (
    <details className="msg-more">
      <summary>{say('My email templates')}</summary>
      <div className="web-grid">
        <Field label={say('Choose a saved design')}>
          <select value={selectedId} disabled={busy} onChange={({ target }) => choose(target.value)}>
            <option value="">{say('New message')}</option>
            <Options of={designs.map((one) => [one.id, one.name])} />
          </select>
        </Field>
        <Field label={say('Save design as')}>
          <TextInput maxLength={200} value={name} onChange={(text) => copy.set({ name: text })} />
        </Field>
      </div>
      <div className="ns-row">
        <button type="button" disabled={!canSave} onClick={() => save(selected)}>
          {selected ? say('Update template') : say('Save template')}
        </button>
        {selected && (
          <>
            <button type="button" disabled={!canSave} onClick={() => save()}>
              {say('Save a copy')}
            </button>
            <button
              type="button"
              className={isConfirming ? 'danger' : 'ghost'}
              disabled={busy}
              onClick={() => (isConfirming ? remove(selected) : setConfirming(true))}
            >
              {isConfirming ? say('Confirm deletion') : say('Delete template')}
            </button>
          </>
        )}
      </div>
      <Failure>{failure}</Failure>
    </details>
  );
}
