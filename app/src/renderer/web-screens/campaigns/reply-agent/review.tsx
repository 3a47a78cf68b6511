import { asText } from '../../../screens/host/index.ts';
import { Dialog, Own } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { checkNames } from './brief.tsx';
import { agentOnboarding, type AgentSetupCompletion } from './setup.ts';

interface Props {
  completion: AgentSetupCompletion;
  isNew: boolean;
  isLocked: boolean;
  error: string;
  onContinue(): void;
}

/** The agent is there; what its owner should still look at. */
export function SetupReview({ completion, isNew, isLocked, error, onContinue }: Props) {
  const { say } = useI18n();
  const { agent, requirements } = completion;
  const names = checkNames(say);
  const knowledge = asText(agentOnboarding(agent).business_context).trim();
  const hints: Record<string, string> = {
    human_transfer: say('Check the number before the agent goes live.'),
    business_knowledge: say('Check what the agent will tell people about your business.'),
  };
  return (
    <Dialog
      title={isNew ? say('Agent created') : say('Agent saved')}
      busy={isLocked}
      error={error}
      onClose={onContinue}
      actions={
        <button type="button" className="primary" data-autofocus disabled={isLocked} onClick={onContinue}>
          {say('Continue')}
        </button>
      }
    >
      <p>
        <strong>
          <Own text={asText(agent.name)} />
        </strong>
      </p>
      {!!requirements.length && (
        <>
          <p>{say('Look at these before customers meet it:')}</p>
          <ul className="web-rows">
            {requirements.map(({ id, label }) => (
              <li key={id}>
                <div className="web-row">
                  <div className="set-text">
                    <span>{hints[id] ? names[id] : <Own text={label || id} />}</span>
                    {hints[id] && <span className="ns-faint">{hints[id]}</span>}
                    {id === 'business_knowledge' && knowledge && (
                      <details className="msg-more">
                        <summary>{say('What it would know')}</summary>
                        <p className="cmp-lines" dir="auto">
                          {knowledge}
                        </p>
                      </details>
                    )}
                  </div>
                </div>
              </li>
            ))}
          </ul>
        </>
      )}
    </Dialog>
  );
}
