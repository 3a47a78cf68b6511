import { withOrWithout } from '../../../shared/with-or-without.ts';
import { route } from '../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { Failure, Field, Options, TextInput } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import type { FlowSettingsProps } from '../panel-props.ts';
import { voiceFlowsRequest } from '../request.ts';
import {
  defaultQualification,
  defaultRules,
  defaultVoice,
  MOST_CRITERIA,
  voiceOfValue,
  voiceValue,
} from './defaults.ts';
import { ItemCards } from './item-cards.tsx';
import { LongText, WholeNumber } from './text-fields.tsx';

/** How the agent sounds, what it may say and do, and what makes a good lead. */
export function BusinessVoiceSettings({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  return (
    <section className="voice-settings">
      <h2>{say('Your business voice')}</h2>
      <Voice doc={doc} setDoc={setDoc} />
      <Rules doc={doc} setDoc={setDoc} />
      <Qualification doc={doc} setDoc={setDoc} />
    </section>
  );
}

async function readVoices() {
  const { voices } = asRecord(await voiceFlowsRequest(route`/voice-catalog`));
  return asList(voices).map((value) => {
    const { provider, id, name } = asRecord(value);
    return { provider: asText(provider), voice_id: asText(id), name: asText(name) };
  });
}

function Voice({ doc, setDoc }: FlowSettingsProps) {
  const { say, lang } = useI18n();
  const catalog = useRead('voices', readVoices);
  const voice = { ...defaultVoice, ...doc.voice };
  const set = (change: Partial<typeof defaultVoice>) =>
    setDoc((now) => ({ ...now, voice: { ...defaultVoice, ...now.voice, ...change } }));

  const platforms = { provider: 'default', voice_id: '', name: '' };
  const known = [platforms, ...(catalog.data ?? [])];
  // a voice that the catalog lacks is still the agent's voice, so it has to be listed
  const offered = known.some((one) => voiceValue(one) === voiceValue(voice))
    ? known
    : [...known, { ...voice, name: voice.voice_id }];
  const styles: [string, string][] = [
    ['natural', say('Natural')],
    ['warm', say('Warm')],
    ['professional', say('Professional')],
    ['calm', say('Calm')],
    ['energetic', say('Energetic')],
  ];
  return (
    <>
      <Failure>{catalog.error !== undefined && phoneErrorText(catalog.error, say)}</Failure>
      <div className="web-grid">
        <Field label={say('Voice')}>
          <select value={voiceValue(voice)} onChange={({ target }) => set(voiceOfValue(target.value))}>
            <Options
              of={offered.map((one) => [
                voiceValue(one),
                one === platforms ? say('Platform default') : `${one.provider} · ${one.name}`,
              ])}
            />
          </select>
        </Field>
        <Field label={say('Style')}>
          <select value={voice.style} onChange={({ target }) => set({ style: target.value })}>
            <Options of={styles} />
          </select>
        </Field>
      </div>
      <Field
        label={
          <>
            {say('Speaking pace')} · <bdi>{voice.speed.toLocaleString(lang)}×</bdi>
          </>
        }
      >
        <input
          type="range"
          min={0.5}
          max={2}
          step={0.1}
          value={voice.speed}
          onChange={({ target }) => set({ speed: Number(target.value) })}
        />
      </Field>
      <p className="ns-faint">
        {say(
          'Provider choice can change speech cost. Listen in a test call. MiniMax style shapes wording; acoustic style and pronunciation instructions use OpenAI.',
        )}
      </p>
      <LongText
        label={say('Pronunciation and delivery notes')}
        maxLength={1000}
        value={voice.pronunciation}
        onChange={(pronunciation) => set({ pronunciation })}
      />
    </>
  );
}

function Rules({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  const rules = { ...defaultRules, ...doc.rules };
  const set = (change: Partial<typeof defaultRules>) =>
    setDoc((now) => ({ ...now, rules: { ...defaultRules, ...now.rules, ...change } }));
  const actions: [string, string][] = [
    ['save_lead', say('Save lead')],
    ['request_callback', say('Save callback request')],
  ];
  return (
    <details>
      <summary>{say('Rules, limits and capabilities')}</summary>
      <LongText
        label={say('Allowed and expected')}
        value={rules.allowed}
        onChange={(allowed) => set({ allowed })}
      />
      <LongText
        label={say('Forbidden and promises to avoid')}
        value={rules.forbidden}
        onChange={(forbidden) => set({ forbidden })}
      />
      <LongText
        label={say('When to refer to the team and what to say')}
        value={rules.escalation}
        onChange={(escalation) => set({ escalation })}
      />
      <p className="ns-faint">
        {say(
          'Instructions guide conversation. Selected capabilities and connections determine executable actions. Referring to the team is not a live call transfer.',
        )}
      </p>
      <div className="web-checks">
        {actions.map(([action, name]) => (
          <label key={action}>
            <input
              type="checkbox"
              checked={rules.actions.includes(action)}
              onChange={({ target }) =>
                set({
                  actions: withOrWithout(rules.actions, action, target.checked),
                })
              }
            />
            {name}
          </label>
        ))}
      </div>
      <WholeNumber
        label={say('Maximum seconds · 0 uses platform setting')}
        least={0}
        most={3600}
        value={rules.max_call_seconds}
        onChange={(max_call_seconds) => set({ max_call_seconds })}
      />
    </details>
  );
}

function Qualification({ doc, setDoc }: FlowSettingsProps) {
  const { say } = useI18n();
  const qualification = { ...defaultQualification, ...doc.qualification };
  const { guidance, criteria } = qualification;
  const set = (change: Partial<typeof qualification>) =>
    setDoc((now) => ({
      ...now,
      qualification: { ...defaultQualification, ...now.qualification, ...change },
    }));
  const edit = (id: string, change: Partial<(typeof criteria)[number]>) =>
    set({ criteria: criteria.map((one) => (one.id === id ? { ...one, ...change } : one)) });
  return (
    <details>
      <summary>{say('How to qualify a lead')}</summary>
      <p className="ns-faint">
        {say(
          'Define business fit: need, budget, urgency or scope. Assessment shows evidence and missing information; it does not promise a sale or execute actions.',
        )}
      </p>
      <LongText
        label={say('Qualification guidance')}
        value={guidance}
        onChange={(text) => set({ guidance: text })}
      />
      <ItemCards
        items={criteria}
        idOf={({ id }) => id}
        nameOf={({ title }) => title || say('Criterion')}
        addLabel={say('Add criterion')}
        isFull={criteria.length >= MOST_CRITERIA}
        onAdd={() =>
          set({
            criteria: [
              ...criteria,
              { id: `criterion_${Date.now()}`, title: '', instructions: '', weight: 1 },
            ],
          })
        }
        onRemove={(removed) => set({ criteria: criteria.filter((one) => one !== removed) })}
      >
        {(criterion) => (
          <>
            <div className="voice-pair">
              <Field label={say('Criterion')}>
                <TextInput value={criterion.title} onChange={(title) => edit(criterion.id, { title })} />
              </Field>
              <WholeNumber
                label={say('Weight')}
                least={1}
                most={100}
                value={criterion.weight}
                onChange={(weight) => edit(criterion.id, { weight })}
              />
            </div>
            <LongText
              label={say('What counts as fit or missing evidence')}
              value={criterion.instructions}
              onChange={(instructions) => edit(criterion.id, { instructions })}
            />
          </>
        )}
      </ItemCards>
    </details>
  );
}
