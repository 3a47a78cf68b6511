import { Options } from '../../kit/index.ts';
import {
  FormSection,
  LinesSetting,
  Setting,
  TextSetting,
  type SectionProps,
  type SetAgent,
} from './form-parts.tsx';
import { speechChoice } from './campaign-form.ts';

/** The section of the campaign form about the agent: who speaks, and about what. */
export function AgentSection({ config, set, options, say }: SectionProps) {
  const { agent } = config;
  const { flows, safety } = options;
  const setAgent: SetAgent = (change) => set({ agent: { ...agent, ...change } });
  const isFlow = agent.kind === 'flow';
  return (
    <FormSection
      title={say('The agent')}
      hint={say(
        'A free agent holds a natural conversation around the goal. A published flow runs a fixed process with confirmations and saved details.',
      )}
    >
      <div className="segmented" role="group" aria-label={say('The agent')}>
        <button
          type="button"
          aria-pressed={agent.kind === 'dynamic'}
          onClick={() => setAgent({ kind: 'dynamic', profile_id: '' })}
        >
          {say('Free agent')}
        </button>
        <button
          type="button"
          aria-pressed={isFlow}
          disabled={!flows.length}
          data-tip={flows.length ? undefined : say('No published flow yet')}
          onClick={() => setAgent({ kind: 'flow', profile_id: flows[0]?.id ?? '' })}
        >
          {say('Published flow')}
        </button>
      </div>
      <div className="web-grid">
        <TextSetting
          path="agent.business_name"
          label={say('Business name')}
          limit={120}
          value={agent.business_name}
          onChange={(business_name) => setAgent({ business_name })}
        />
        <TextSetting
          path="agent.agent_name"
          label={say('Agent name')}
          limit={60}
          placeholder={say('For example: Noa')}
          value={agent.agent_name}
          onChange={(agent_name) => setAgent({ agent_name })}
        />
        {isFlow && (
          <Setting path="agent.profile_id" label={say('Flow')}>
            <select
              value={agent.profile_id}
              onChange={({ target }) => setAgent({ profile_id: target.value })}
            >
              {/* a chosen flow that is no longer published is shown as "Choose…" */}
              {flows.every(({ id }) => id !== agent.profile_id) && (
                <option value={agent.profile_id}>{say('Choose…')}</option>
              )}
              <Options of={flows.map(({ id, name }) => [id, name])} />
            </select>
          </Setting>
        )}
      </div>
      <TextSetting
        path="agent.goal"
        label={say('Call goal')}
        limit={2000}
        rows={3}
        placeholder={say('For example: book a 20 minute intro meeting with whoever is interested')}
        value={agent.goal}
        onChange={(goal) => setAgent({ goal })}
      />
      <Voice {...{ config, set, options, say }} />
      {!isFlow && (
        <>
          <TextSetting
            path="agent.knowledge"
            label={say('What the agent knows (approved facts only)')}
            limit={16_000}
            rows={5}
            value={agent.knowledge}
            onChange={(knowledge) => setAgent({ knowledge })}
          />
          <div className="web-grid">
            <LinesSetting
              path="agent.talking_points"
              label={say('Talking points, one per line')}
              value={agent.talking_points}
              onChange={(talking_points) => setAgent({ talking_points })}
            />
            <LinesSetting
              path="agent.questions"
              label={say('Questions to ask, one per line')}
              value={agent.questions}
              onChange={(questions) => setAgent({ questions })}
            />
          </div>
          <div className="web-grid">
            <TextSetting
              path="agent.style"
              label={say('Speaking style')}
              limit={600}
              placeholder={say('Warm, brief, down to earth')}
              value={agent.style}
              onChange={(style) => setAgent({ style })}
            />
            {!safety.applies && (
              <TextSetting
                isNumber
                path="agent.callback_number"
                label={say('Call-back number (optional)')}
                limit={20}
                value={agent.callback_number}
                onChange={(callback_number) => setAgent({ callback_number })}
              />
            )}
          </div>
        </>
      )}
    </FormSection>
  );
}

function Voice({ config, set, options: { speech_voices: voices }, say }: SectionProps) {
  const { agent } = config;
  const { speech } = agent;
  const setSpeech = (next: typeof speech) => set({ agent: { ...agent, speech: next } });
  const isListed = voices.some(({ voice }) => voice === speech?.voice);

  function choose(voice: string) {
    const chosen = voices.find((one) => one.voice === voice);
    if (!voice) setSpeech(null);
    else if (chosen)
      setSpeech({ ...speechChoice(chosen), ...(speech?.say_as !== undefined && { say_as: speech.say_as }) });
  }
  return (
    <div className="web-grid">
      <Setting path="agent.speech" label={say('Agent voice')}>
        <select value={speech?.voice ?? ''} onChange={({ target }) => choose(target.value)}>
          <option value="">{say('The conversation engine’s own voice')}</option>
          <Options of={voices.map(({ voice, label }) => [voice, label])} />
          {speech && !isListed && <option value={speech.voice}>{speech.voice}</option>}
        </select>
      </Setting>
      {speech && (
        <Setting path="agent.speech.pace" label={say('Speaking pace')}>
          <select
            value={speech.pace ?? 1}
            onChange={({ target }) => setSpeech({ ...speech, pace: Number(target.value) })}
          >
            <option value={1}>{say('Normal, without long pauses')}</option>
            <option value={1.05}>{say('A little quicker')}</option>
            <option value={1.15}>{say('Quick, like a phone conversation')}</option>
            <option value={1.3}>{say('Very quick')}</option>
          </select>
        </Setting>
      )}
    </div>
  );
}
