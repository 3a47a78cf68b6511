import { Icon, Ltr, Segments, UserText } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { checklistOf, requestedConnections, type AgentSetupState, type SetupChecklistItem } from './setup.ts';

interface Props {
  state: AgentSetupState;
  /** The agent manager's checklist; empty until it has sent one. */
  checklist: SetupChecklistItem[];
  disabled: boolean;
  onChannel(channel: AgentSetupState['primary_channel']): void;
}

/** The name of an item in the checklist, or the item's id if the app has no name for it. */
export function checkName(t: Speech['t'], id: string): string {
  const key = `workspace.setup.check.${id}`;
  const name = t(key);
  return name === key ? id : name;
}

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

/** The brief of the agent, as far as the owner has described it. */
export function AgentBrief({ state, checklist, disabled, onChannel }: Props) {
  const { say, t } = useI18n();
  const { summary, use_case, call_handling, audience, primary_channel, transfer_phone } = state;
  const text = summary || [use_case, call_handling].filter(Boolean).join(' - ');
  const tools = toolNames(say);
  const connections = requestedConnections(state);
  return (
    <aside className="agent-brief" aria-label={say('Brief')}>
      <section>
        <h3>{say('Brief')}</h3>
        <p className="cmp-lines">{text ? <UserText text={text} /> : t('workspace.setup.summaryEmpty')}</p>
      </section>
      <section>
        <h3>{say('Checklist')}</h3>
        <ul>
          {(checklist.length ? checklist : checklistOf(state)).map(({ id, status }) => (
            <li key={id} className="ns-row">
              <Icon name={status === 'done' ? 'check' : status === 'pending' ? 'clock' : 'minus'} size={14} />
              {checkName(t, id)}
              <span className="web-unseen">
                {status === 'done'
                  ? say('Completed')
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
          <p className="ns-faint">{t('workspace.setup.requestedConnections', { count: connections })}</p>
        )}
      </section>
      <section>
        <h3>{t('workspace.setup.channelTitle')}</h3>
        <Segments
          label={t('workspace.setup.channelTitle')}
          names={{
            workspace: t('workspace.setup.workspaceChannel'),
            whatsapp: t('workspace.setup.whatsappChannel'),
          }}
          value={primary_channel}
          disabled={disabled}
          onChange={onChannel}
        />
        <p className="ns-faint">
          {primary_channel === 'workspace'
            ? t('workspace.setup.workspaceHint')
            : audience === 'public'
              ? t('workspace.setup.publicChannelHint')
              : t('workspace.setup.privateChannelHint')}
        </p>
      </section>
      <section>
        <h3>{say('Human transfer')}</h3>
        <p>{transfer_phone.trim() ? <Ltr text={transfer_phone} /> : say('Not set up')}</p>
        {transfer_phone.trim() && <p className="ns-faint">{t('workspace.setup.reviewHumanTransfer')}</p>}
      </section>
    </aside>
  );
}
