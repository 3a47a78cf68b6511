import { Field, Options, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { FlowSettingsProps } from '../panel-props.ts';
import type { VoiceFlowDocument, VoiceFlowField, VoiceFlowTopic } from '../records.ts';
import { BusinessVoiceSettings } from './business-voice.tsx';
import { withoutField } from './defaults.ts';
import { ItemCards } from './item-cards.tsx';
import { LongText } from './text-fields.tsx';

/** The settings that apply to all steps of the agent. */
export default function FlowSettingsPanel({ doc, setDoc }: FlowSettingsProps) {
  return (
    <div className="voice-columns">
      <div className="voice-page">
        <BusinessVoiceSettings doc={doc} setDoc={setDoc} />
        <Identity doc={doc} setDoc={setDoc} />
      </div>
      <div className="voice-page">
        <Fields doc={doc} setDoc={setDoc} />
        <Topics doc={doc} setDoc={setDoc} />
      </div>
    </div>
  );
}

type Text = 'purpose' | 'greeting' | 'goodbye' | 'fallback' | 'confirmation_question' | 'knowledge';

function Identity({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  const set = (change: Partial<VoiceFlowDocument>) => setDoc((now) => ({ ...now, ...change }));
  const text = (key: Text) => ({ value: doc[key], onChange: (value: string) => set({ [key]: value }) });
  const phrases: [string, string][] = [
    ['silence_prompt', say('After silence')],
    ['silence_goodbye', say('End after no response')],
    ['time_warning', say('Time-limit notice')],
    ['tech_goodbye', say('Technical interruption')],
  ];
  return (
    <section className="voice-settings">
      <h2>{say('Identity and conversation')}</h2>
      <Field label={say('Agent name')}>
        <TextInput value={doc.name} onChange={(name) => set({ name })} />
      </Field>
      <LongText label={say('Conversation goal')} {...text('purpose')} />
      <Field label={say('Call language')}>
        <TextInput
          dir="ltr"
          className="web-ltr"
          autoComplete="off"
          spellCheck={false}
          placeholder="he / en / ar / es"
          value={doc.language}
          onChange={(language) => set({ language })}
        />
      </Field>
      <p className="ns-faint">
        {say(
          'Use a language code, e.g. en. Changing the code does not translate the wording. Ask the chat builder to translate the whole flow, then test the audio.',
        )}
      </p>
      <LongText label={say('Opening — identify as an AI assistant')} {...text('greeting')} />
      <LongText label={say('Closing without a business action')} {...text('goodbye')} />
      <LongText label={say('When details cannot be verified')} {...text('fallback')} />
      <LongText
        label={say('Confirmation question after reading back details')}
        {...text('confirmation_question')}
      />
      <details>
        <summary>{say('Call-language service messages')}</summary>
        {phrases.map(([key, label]) => (
          <LongText
            key={key}
            label={label}
            value={doc.session_phrases?.[key]}
            onChange={(phrase) =>
              setDoc((now) => ({ ...now, session_phrases: { ...now.session_phrases, [key]: phrase } }))
            }
          />
        ))}
      </details>
      <LongText
        label={say('Approved business knowledge')}
        rows={8}
        placeholder={say('Services, hours, prices and policies the agent may state.')}
        {...text('knowledge')}
      />
    </section>
  );
}

function Fields({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  const edit = (key: string, change: Partial<VoiceFlowField>) =>
    setDoc((now) => ({
      ...now,
      fields: now.fields.map((field) => (field.key === key ? { ...field, ...change } : field)),
    }));
  const kinds: [VoiceFlowField['kind'], string][] = [
    ['text', say('Text')],
    ['phone', say('Phone')],
    ['email', say('Email')],
    ['number', say('Number')],
    ['choice', say('Choice')],
  ];
  return (
    <section className="voice-settings">
      <h2>{say('Information to collect')}</h2>
      <ItemCards
        items={doc.fields}
        idOf={({ key }) => key}
        nameOf={({ label }) => label}
        addLabel={say('Add field')}
        onAdd={() => {
          const field: VoiceFlowField = {
            ...{ key: `field_${Date.now()}`, label: say('New detail') },
            ...{ kind: 'text', choices: [] },
          };
          setDoc((now) => ({ ...now, fields: [...now.fields, field] }));
        }}
        onRemove={({ key }) => setDoc((now) => withoutField(now, key))}
      >
        {(field) => (
          <>
            <div className="voice-pair">
              <Field label={say('Label')}>
                <TextInput value={field.label} onChange={(label) => edit(field.key, { label })} />
              </Field>
              <Field label={say('Type')}>
                <select
                  value={field.kind}
                  onChange={({ target }) => edit(field.key, { kind: target.value as VoiceFlowField['kind'] })}
                >
                  <Options of={kinds} />
                </select>
              </Field>
            </div>
            {field.kind === 'choice' && (
              <LongText
                label={say('Choices — one per line')}
                rows={3}
                value={field.choices?.join('\n')}
                onChange={(text) => edit(field.key, { choices: text.split('\n') })}
              />
            )}
          </>
        )}
      </ItemCards>
    </section>
  );
}

function Topics({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  const edit = (id: string, change: Partial<VoiceFlowTopic>) =>
    setDoc((now) => ({
      ...now,
      topics: now.topics.map((topic) => (topic.id === id ? { ...topic, ...change } : topic)),
    }));
  return (
    <section className="voice-settings">
      <h2>{say('Questions at any point')}</h2>
      <p className="ns-faint">
        {say('Approved answers about prices, hours or policies. Afterwards, continue from the same step.')}
      </p>
      <ItemCards
        items={doc.topics}
        idOf={({ id }) => id}
        nameOf={({ title }) => title}
        addLabel={say('Add topic')}
        onAdd={() => {
          const topic = { id: `topic_${Date.now()}`, title: say('New question'), answer: '' };
          setDoc((now) => ({ ...now, topics: [...now.topics, topic] }));
        }}
        onRemove={({ id }) =>
          setDoc((now) => ({ ...now, topics: now.topics.filter((topic) => topic.id !== id) }))
        }
      >
        {(topic) => (
          <>
            <Field label={say('Topic')}>
              <TextInput value={topic.title} onChange={(title) => edit(topic.id, { title })} />
            </Field>
            <LongText
              label={say('Approved answer')}
              value={topic.answer}
              onChange={(answer) => edit(topic.id, { answer })}
            />
          </>
        )}
      </ItemCards>
    </section>
  );
}
