import { asText } from '../../../screens/host/index.ts';
import { Dialog, UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { checkName } from './brief.tsx';
import { agentOnboarding, type AgentSetupCompletion } from './setup.ts';

interface Props {
  completion: AgentSetupCompletion;
  isNew: boolean;
  isLocked: boolean;
  error: string;
  onContinue(): void;
}

/** Shown once the agent is created or saved: what the owner should still look at. */
export function SetupReview({ completion, isNew, isLocked, error, onContinue }: Props) {
  const { t } = useI18n();
  const { agent, requirements } = completion;
  const knowledge = asText(agentOnboarding(agent).business_context).trim();
  const hints: Record<string, string> = {
    human_transfer: t('workspace.setup.reviewHumanTransfer'),
    business_knowledge: t('workspace.setup.reviewKnowledge'),
  };
  return (
    <Dialog
      title={isNew ? t('workspace.setup.created') : t('workspace.setup.saved')}
      busy={isLocked}
      error={error}
      onClose={onContinue}
      actions={
        <button type="button" className="primary" data-autofocus disabled={isLocked} onClick={onContinue}>
          {t('workspace.setup.continue')}
        </button>
      }
    >
      <p>
        <strong>
          <UserText text={asText(agent.name)} />
        </strong>
      </p>
      {!!requirements.length && (
        <>
          <p>{t('workspace.setup.reviewRequested')}</p>
          <ul className="web-rows">
            {requirements.map(({ id, label }) => (
              <li key={id}>
                <div className="web-row">
                  <div className="set-text">
                    <span>{hints[id] ? checkName(t, id) : <UserText text={label || id} />}</span>
                    {hints[id] && <span className="ns-faint">{hints[id]}</span>}
                    {id === 'business_knowledge' && knowledge && (
                      <details className="msg-more">
                        <summary>{t('workspace.setup.proposedKnowledge')}</summary>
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
