import { useRef } from 'react';
import {
  Dialog,
  Field,
  Options,
  TextInput,
  useCopyOf,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { templateCategories } from '../categories.ts';
import { phoneErrorText } from '../errors.ts';
import type { SaveTemplateProps } from '../panel-props.ts';
import { sentLanguage } from '../records.ts';
import { testingApi } from './requests.ts';

/** Saves a copy of the flow as a new template, or in place of an existing one. */
export default function SaveTemplateDialog({ doc, onClose, onSaved }: SaveTemplateProps) {
  const { say, lang } = useI18n();
  const saved = useRead(lang, () => testingApi.savedTemplates(sentLanguage(lang)));
  const fresh = { name: doc.name, description: '', category: 'general' };
  const copy = useWorkingCopy(useCopyOf()('template'), () => ({ ...fresh, over: '' }));
  const { set } = copy;
  const { over: overId, ...form } = copy.value;
  const over = saved.data?.find(({ id }) => id === overId);
  const { busy, error, run } = useOneAction((failure) => phoneErrorText(failure, say));
  /** The last content and its request id. Saved again, the same content makes no second template. */
  const last = useRef({ id: '', text: '' });

  function choose(id: string) {
    const template = saved.data?.find((one) => one.id === id);
    set({
      over: id,
      name: template?.name || fresh.name,
      description: template?.description ?? '',
      category: template?.category || fresh.category,
    });
  }
  const save = () =>
    run(async () => {
      const body = {
        name: form.name.trim(),
        description: form.description.trim(),
        category: form.category,
        document: doc,
      };
      const text = JSON.stringify([over?.id, body]);
      if (last.current.text !== text) last.current = { id: crypto.randomUUID(), text };
      const made = await copy.send(() => testingApi.saveTemplate(body, over ?? last.current.id));
      copy.end();
      onSaved(made);
    });
  function cancel() {
    copy.end();
    onClose();
  }

  return (
    <Dialog
      title={say('Save to my library')}
      copy={copy}
      busy={busy}
      onClose={onClose}
      error={error || (saved.error === undefined ? '' : phoneErrorText(saved.error, say))}
      onSubmit={() => form.name.trim() && save()}
      actions={
        <>
          <button type="button" disabled={busy} onClick={cancel}>
            {say('Cancel')}
          </button>
          <button type="submit" className="primary" disabled={busy || !form.name.trim()}>
            {busy ? say('Saving…') : over ? say('Update template') : say('Save template')}
          </button>
        </>
      }
    >
      <div className="ns-stack">
        <p className="muted">
          {say(
            'Save a copy of the process currently in the editor, including business knowledge. The original agent and its calls stay unchanged.',
          )}
        </p>
        {!!saved.data?.length && (
          <Field label={say('Save destination')}>
            <select value={over?.id ?? ''} onChange={({ target }) => choose(target.value)}>
              <option value="">{say('New template')}</option>
              <Options of={saved.data.map(({ id, name }) => [id, name])} />
            </select>
          </Field>
        )}
        <Field label={say('Template name')}>
          <TextInput data-autofocus maxLength={120} value={form.name} onChange={(name) => set({ name })} />
        </Field>
        <Field label={say('What is it for?')}>
          <textarea
            dir="auto"
            rows={2}
            maxLength={600}
            value={form.description}
            onChange={({ target }) => set({ description: target.value })}
          />
        </Field>
        <Field label={say('Category')}>
          <select value={form.category} onChange={({ target }) => set({ category: target.value })}>
            <Options of={templateCategories(say).map(({ id, label }) => [id, label])} />
          </select>
        </Field>
        <p className="ns-faint">
          {say(
            'Private to your account. Phone assignments, connections and destination lists are not copied. Every new agent starts as a draft.',
          )}
          {over &&
            ` ${say('The library copy will be replaced with this process. Existing agents created from it will not change.')}`}
        </p>
      </div>
    </Dialog>
  );
}
