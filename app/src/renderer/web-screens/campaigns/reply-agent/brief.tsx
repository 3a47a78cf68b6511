import { Icon, Ltr, Own } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { checklistOf, requestedConnections, type AgentSetupState, type SetupChecklistItem } from './setup.ts';

interface Props {
  state: AgentSetupState;
  /** The manager's own; empty until it has sent one. */
  checklist: SetupChecklistItem[];
  disabled: boolean;
  onChannel(channel: AgentSetupState['primary_channel']): void;
}

export const checkNames = (say: Speech['say']): Record<string, string> => ({
  audience: say('Whom it serves'),
  use_case: say('What it’s for'),
  calls: say('How it handles calls'),
  channel: say('Where it works'),
  human_transfer: say('Handing over to a person'),
  business_knowledge: say('What it knows of your business'),
});

const toolNames = (say: Speech['say']): Record<string, string> => ({
  google_calendar: 'Google Calendar',
  outlook_calendar: 'Outlook Calendar',
  google_drive: 'Google Drive',
  zoom: 'Zoom',
  crm: 'CRM',
  slack: 'Slack',
  web_search: say('Web search'),
  human_transfer: say('Human transfer'),
});

/** What the agent will be, as far as it was said. */
export function AgentBrief({ state, checklist, disabled, onChannel }: Props) {
  const { say } = useI18n();
  const { summary, use_case, call_handling, audience, primary_channel, transfer_phone } = state;
  const text = summary || [use_case, call_handling].filter(Boolean).join(' - ');
  const [names, tools] = [checkNames(say), toolNames(say)];
  const connections = requestedConnections(state);
  const channels = [
    ['workspace', say('Workspace')],
    ['whatsapp', say('WhatsApp')],
  ] as const;
  return (
    <aside className="agent-brief" aria-label={say('Brief')}>
      <section>
        <h3>{say('Brief')}</h3>
        <p className="cmp-lines">{text ? <Own text={text} /> : say('The brief fills in as you talk.')}</p>
      </section>
      <section>
        <h3>{say('Checklist')}</h3>
        <ul>
          {(checklist.length ? checklist : checklistOf(state)).map(({ id, status }) => (
            <li key={id} className="ns-row">
              <Icon name={status === 'done' ? 'check' : status === 'pending' ? 'clock' : 'minus'} size={14} />
              {names[id] ?? id}
              <span className="web-unseen">
                {status === 'done'
                  ? say('Done')
                  : status === 'pending'
                    ? say('Waiting')
                    : say('Not done yet')}
              </span>
            </li>
          ))}
        </ul>
      </section>
      <section>
        <h3>{say('Tools')}</h3>
        {state.selected_integrations.length ? (
          <p>{state.selected_integrations.map((id) => tools[id] ?? id).join(', ')}</p>
        ) : (
          <p className="muted">{say('No tools yet')}</p>
        )}
        {!!connections && (
          <p className="ns-faint">{say('Connections to set up afterwards: {0}', [connections])}</p>
        )}
      </section>
      <section>
        <h3>{say('Where it works')}</h3>
        <div className="web-choice" role="group" aria-label={say('Where it works')}>
          {channels.map(([id, name]) => (
            <button
              key={id}
              type="button"
              aria-pressed={id === primary_channel}
              disabled={disabled}
              onClick={() => onChannel(id)}
            >
              {name}
            </button>
          ))}
        </div>
        <p className="ns-faint">
          {primary_channel === 'workspace'
            ? say('You talk to it here, in the app.')
            : audience === 'public'
              ? say('Customers reach it at your business’s number.')
              : say('Your team reaches it on WhatsApp.')}
        </p>
      </section>
      <section>
        <h3>{say('Human transfer')}</h3>
        <p>{transfer_phone.trim() ? <Ltr text={transfer_phone} /> : say('Not set up')}</p>
        {transfer_phone.trim() && (
          <p className="ns-faint">{say('Check the number before the agent goes live.')}</p>
        )}
      </section>
    </aside>
  );
}
