import { BackButton, Icon, UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowDocument, VoiceFlowStep } from '../records.ts';
import type { VoiceAgentTemplate } from './templates.ts';

interface Props {
  template: VoiceAgentTemplate;
  /** The template's category and language. */
  about: string;
  businessName: string;
  busy: boolean;
  onBack(): void;
  onCreate(): void;
  /** Archives or restores the template. */
  onStatus(): void;
}

/** One template, with everything that an agent made from it would do. */
export function TemplateDetail({ template, about, businessName, busy, onBack, onCreate, onStatus }: Props) {
  const { say } = useI18n();
  const { name, description, status, source, document: flow } = template;
  return (
    <article className="voice-template-detail">
      <BackButton disabled={busy} onClick={onBack}>
        {say('Back to library')}
      </BackButton>
      <header>
        <p className="ns-faint">{about}</p>
        <h3>
          <UserText text={name} namesRow />
        </h3>
        <p dir="auto">{description}</p>
        {flow?.greeting && <blockquote dir="auto">{flow.greeting}</blockquote>}
        <p className="ns-faint">
          {say(
            'Content and spoken language are preserved. Connections and phone setup are configured on the new agent.',
          )}
        </p>
      </header>
      <div className="ns-row">
        {status === 'active' && (
          <>
            <button type="button" className="primary" disabled={busy} onClick={onCreate}>
              {say('Create agent from template')}
            </button>
            <span className="muted">{say('New draft in: {0}', [businessName])}</span>
          </>
        )}
        {source === 'saved' && (
          <button type="button" disabled={busy} onClick={onStatus}>
            {status === 'active' ? say('Archive template') : say('Restore template')}
          </button>
        )}
      </div>
      {flow && (
        <section>
          <h4>{say('Inside this process')}</h4>
          {flow.nodes.map((step) => (
            <StepOutline key={step.id} step={step} flow={flow} />
          ))}
          {flow.knowledge && (
            <details>
              <summary>{say('Saved business knowledge')}</summary>
              <p dir="auto">{flow.knowledge}</p>
            </details>
          )}
        </section>
      )}
    </article>
  );
}

function StepOutline({ step, flow }: { step: VoiceFlowStep; flow: VoiceFlowDocument }) {
  const { say } = useI18n();
  const labelOf = (key: string) => flow.fields.find((field) => field.key === key)?.label ?? key;
  const titleOf = (id: string) => flow.nodes.find((one) => one.id === id)?.title ?? id;
  return (
    <details>
      <summary>
        <UserText text={step.title} />
      </summary>
      <p dir="auto">{step.instructions}</p>
      {step.required.length > 0 && (
        <p className="muted">{say('Details: {0}', [step.required.map(labelOf).join(' · ')])}</p>
      )}
      {step.success_speech && <p dir="auto">{step.success_speech}</p>}
      {step.exits.map(({ target, when }, at) => (
        <p key={at} className="muted voice-way">
          <UserText text={when} /> <Icon name="forward" size={12} turns /> <UserText text={titleOf(target)} />
        </p>
      ))}
    </details>
  );
}
