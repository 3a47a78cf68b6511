import { useState } from 'react';
import { asText } from '../../../screens/host/index.ts';
import { CompactSelect } from '../../messages/compact-select.tsx';
import type { Request } from '../../messages/requests.ts';
import { useI18n } from '../../runtime/index.ts';
import { agentBehavior } from './setup.ts';
import { AgentSetupWizard } from './wizard.tsx';

interface Agent {
  id: string;
  name: string;
}

interface Props {
  agents: Agent[];
  value: string;
  onChange(id: string): void;
  onCreated(agent: Agent): void;
  request: Request;
  campaignName: string;
}

/** Chooses the agent that answers replies, or creates a new one. */
export function ReplyAgentChooser({ agents, value, onChange, onCreated, request, campaignName }: Props) {
  const { say } = useI18n();
  const [isOpen, setOpen] = useState(false);
  const [notice, setNotice] = useState('');

  function take(agent: Record<string, unknown>) {
    const id = asText(agent.id);
    if (id && agent.status === 'active' && agentBehavior(agent) === 'public')
      onCreated({ id, name: asText(agent.name) });
    else setNotice(say('Agent created. It must be active and public to handle campaign replies.'));
  }
  return (
    <div className="msg-editor">
      <CompactSelect
        label={say('Who should reply?')}
        value={value}
        options={[
          { value: '', label: say('Choose a public agent') },
          ...agents.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={onChange}
      />
      <button
        type="button"
        onClick={() => {
          setNotice('');
          setOpen(true);
        }}
      >
        {say('Create a dedicated agent')}
      </button>
      <p className="ns-faint">
        {say('The agent will handle replies to this campaign. Your sending number and draft stay unchanged.')}
      </p>
      {notice && <p role="status">{notice}</p>}
      {isOpen && (
        <AgentSetupWizard
          request={request}
          initialSetup={{
            audience: 'public',
            primary_channel: 'workspace',
            use_case: say('Handle customer replies to campaign: {0}', [campaignName || say('New campaign')]),
          }}
          onClose={() => setOpen(false)}
          onCompleted={take}
        />
      )}
    </div>
  );
}
