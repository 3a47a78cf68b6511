import { useEffect, useRef } from 'react';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { Field, Icon, UserText, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { StepKind, VoiceFlowDocument } from '../records.ts';
import { changeExit, changeKind, changeStep, deleteStep } from './step-edits.ts';

interface Props {
  document: VoiceFlowDocument;
  selected: string;
  onChange(document: VoiceFlowDocument): void;
  onSelect(stepId: string): void;
}

/** Edits the selected step. New connections are made on the canvas. */
export function StepInspector({ document, selected, onChange, onSelect }: Props) {
  const { say } = useI18n();
  const box = useRef<HTMLDivElement>(null);
  const step = document.nodes.find(({ id }) => id === selected);

  // a pressed button that is removed together with its step or connection loses the focus, so a field gets it
  const isReplaced = useRef(false);
  useEffect(() => {
    if (isReplaced.current) box.current?.querySelector('input')?.focus();
    isReplaced.current = false;
  });

  if (!step) return <p className="empty">{say('Select a step')}</p>;
  const change = (what: Parameters<typeof changeStep>[2]) => onChange(changeStep(document, step.id, what));
  const titleOf = (id: string) => document.nodes.find((one) => one.id === id)?.title || id;
  const isStart = step.id === document.start;

  return (
    <div ref={box} className="voice-form">
      <h3>{say('Selected step')}</h3>
      <Field label={say('Step name')}>
        <TextInput value={step.title} onChange={(title) => change({ title })} />
      </Field>
      <Field label={say('Type')}>
        <select
          value={step.kind}
          onChange={({ target }) => onChange(changeKind(document, step.id, target.value as StepKind))}
        >
          <option value="conversation">{say('Conversation and collection')}</option>
          <option value="confirm">{say('Confirm details')}</option>
          <option value="action">{say('Action')}</option>
          <option value="end">{say('End')}</option>
        </select>
      </Field>
      <Field label={say('What should the agent do here?')}>
        <textarea
          dir="auto"
          rows={5}
          value={step.instructions}
          onChange={({ target }) => change({ instructions: target.value })}
        />
      </Field>
      {document.fields.length > 0 && (
        <fieldset className="voice-checks">
          <legend>{say('Required before continuing')}</legend>
          {document.fields.map(({ key, label }) => (
            <label key={key}>
              <input
                type="checkbox"
                checked={step.required.includes(key)}
                onChange={({ target }) =>
                  change({
                    required: withOrWithout(step.required, key, target.checked),
                  })
                }
              />
              <UserText text={label || key} />
            </label>
          ))}
        </fieldset>
      )}
      {step.kind === 'action' && (
        <>
          <Field label={say('System action')}>
            <select value={step.action} onChange={({ target }) => change({ action: target.value })}>
              <option value="save_lead">{say('Save lead to inbox')}</option>
              <option value="request_callback">{say('Save callback request')}</option>
            </select>
          </Field>
          <p className="ns-faint">
            {say('The request appears in this inbox. It does not dial a human or book an appointment.')}
          </p>
          <Field label={say('Say only after successful save')}>
            <textarea
              dir="auto"
              rows={2}
              value={step.success_speech}
              onChange={({ target }) => change({ success_speech: target.value })}
            />
          </Field>
        </>
      )}
      {step.exits.length > 0 && (
        <section className="voice-exits">
          <h4>{say('Where to go next')}</h4>
          {step.exits.map((exit, at) => (
            <div key={`${exit.target} ${at}`} className="voice-exit" data-named-row="">
              <strong>
                <UserText text={titleOf(exit.target)} namesRow />
              </strong>
              <textarea
                dir="auto"
                rows={2}
                aria-label={say('Transition condition')}
                value={exit.when}
                onChange={({ target }) => onChange(changeExit(document, step, at, { when: target.value }))}
              />
              <label className="voice-tick">
                <input
                  type="checkbox"
                  checked={exit.requires_details !== false}
                  onChange={({ target }) =>
                    onChange(changeExit(document, step, at, { requires_details: target.checked }))
                  }
                />
                {say('Require collected details for this exit')}
              </label>
              <button
                type="button"
                className="ghost"
                onClick={() => {
                  isReplaced.current = true;
                  onChange(changeExit(document, step, at, undefined));
                }}
              >
                {say('Remove connection')}
              </button>
            </div>
          ))}
        </section>
      )}
      <div className="ns-row">
        {step.kind === 'conversation' && (
          <button type="button" disabled={isStart} onClick={() => onChange({ ...document, start: step.id })}>
            <Icon name="flag" /> {isStart ? say('Starting step') : say('Make starting step')}
          </button>
        )}
        {!isStart && (
          <button
            type="button"
            className="danger"
            onClick={() => {
              isReplaced.current = true;
              onChange(deleteStep(document, step.id));
              onSelect(document.start);
            }}
          >
            <Icon name="trash" /> {say('Delete step')}
          </button>
        )}
      </div>
    </div>
  );
}
