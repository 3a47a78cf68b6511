import { useRef, useState, type ComponentProps } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { asRecord, asText } from '../../screens/host/index.ts';
import { endCopies } from '../../controls/working-copy.ts';
import { deferredFeature, isApproved, useConfirmDialog, useOneAction } from '../kit/index.ts';
import { CompactSelect } from '../messages/compact-select.tsx';
import type { Request } from '../messages/requests.ts';
import { SelectionSection } from '../messages/selection-section.tsx';
import type { MessageTemplate } from '../messages/templates.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n, useScreen, type Speech } from '../runtime/index.ts';
import type { CampaignForm, ReplyMode } from './campaign-form.ts';
import { ReplyAgentChooser } from './reply-agent/chooser.tsx';

const Builder = deferredFeature(
  () => import('../workflows/builder.tsx'),
  () => import('../workflows/words/he.json'),
);

export interface Named {
  id: string;
  name: string;
}

/** A whole conversation flow, as the flow editor takes and returns it. */
export type OpenFlow = NonNullable<ComponentProps<typeof Builder>['selectedWorkflow']>;

interface Choices {
  agents: Named[];
  workflows: Named[];
  /** The flow that the owner last opened or prepared in this composer. */
  flow: OpenFlow | undefined;
}

/** Who or what handles replies; empty if that isn't chosen yet. */
export function replySummary(
  { reply_mode, reply_agent_id, reply_workflow_id, reply_flow_draft }: CampaignForm,
  { agents, workflows, flow }: Choices,
  { say }: Pick<Speech, 'say'>,
): string {
  const nameIn = (all: Named[], id: string) => all.find((one) => one.id === id)?.name ?? '';
  if (reply_mode === 'agent') return nameIn(agents, reply_agent_id);
  if (reply_mode !== 'workflow') return say('Your inbox');
  return (
    asText(asRecord(reply_flow_draft).name) ||
    (flow && flow.id === reply_workflow_id ? flow.name : nameIn(workflows, reply_workflow_id))
  );
}

interface Props extends Choices {
  value: CampaignForm;
  onChange(form: CampaignForm): void;
  request: Request;
  lists: Named[];
  senders: WhatsAppNumber[];
  templates: MessageTemplate[];
  workflows: (Named & { status: string })[];
  hasWorkflows: boolean;
  setFlow(flow: OpenFlow | undefined): void;
  onAgentCreated(agent: Named): void;
  disabled: boolean;
  onBusyChange(isBusy: boolean): void;
  /** Whether the flow that handles replies has unsaved changes. */
  isFlowEdited: boolean;
  onFlowEdited(isEdited: boolean): void;
  onError(sentence: string): void;
}

/** Chooses what happens when somebody replies to the campaign. */
export function ReplyFields(props: Props) {
  const { value, onChange, request, agents, onAgentCreated, hasWorkflows } = props;
  const { say } = useI18n();
  const mayDropFlow = useMayDropFlow(props);
  const modes: Partial<Record<ReplyMode, [title: string, about: string]>> = {
    inbox: [say('We will reply'), say('Replies arrive in your inbox.')],
    agent: [say('An agent takes over'), say('Choose a public customer-facing agent.')],
    ...(hasWorkflows && {
      workflow: [say('A conversation flow'), say('Your messages, questions and conditions.')],
    }),
  };
  const choose = (reply_mode: ReplyMode) =>
    onChange({
      ...value,
      reply_mode,
      reply_agent_id: reply_mode === 'agent' ? value.reply_agent_id : '',
      reply_workflow_id: reply_mode === 'workflow' ? value.reply_workflow_id : '',
    });
  return (
    <>
      <p className="muted">
        {say('Choose what happens after someone replies, using the same sending number.')}
      </p>
      <SelectionSection label={say('After a reply')} summary={modes[value.reply_mode]?.[0] ?? ''}>
        {(close) => (
          <div className="msg-ways" role="group" aria-label={say('After a reply')}>
            {Object.entries(modes).map(([mode, [title, about]]) => (
              <button
                key={mode}
                type="button"
                aria-pressed={mode === value.reply_mode}
                onClick={async () => {
                  if (mode !== 'workflow' && !(await mayDropFlow())) return;
                  choose(mode as ReplyMode);
                  close();
                }}
              >
                <strong>{title}</strong>
                <span>{about}</span>
              </button>
            ))}
          </div>
        )}
      </SelectionSection>
      {value.reply_mode === 'agent' && (
        <ReplyAgentChooser
          agents={agents}
          value={value.reply_agent_id}
          onChange={(reply_agent_id) => onChange({ ...value, reply_agent_id })}
          onCreated={(agent) => {
            onAgentCreated(agent);
            onChange({ ...value, reply_agent_id: agent.id });
          }}
          request={request}
          campaignName={value.name}
        />
      )}
      {value.reply_mode === 'workflow' && <FlowChoice {...props} />}
    </>
  );
}

/** Returns a function to call before the flow editor is closed. If the flow has unsaved changes, it asks the owner. */
export function useMayDropFlow({
  flow,
  isFlowEdited,
  onFlowEdited,
}: Pick<Props, 'flow' | 'isFlowEdited' | 'onFlowEdited'>) {
  const { say } = useI18n();
  const { copyOf } = useScreen();
  const confirm = useConfirmDialog();
  return async () => {
    if (!isFlowEdited) return true;
    const isDropped = await confirm({
      title: say('Discard your changes to this flow?'),
      confirmLabel: say('Discard'),
      danger: true,
    });
    if (isDropped) {
      endCopies(copyOf('workflow', flow?.id));
      onFlowEdited(false);
    }
    return isDropped;
  };
}

function FlowChoice(props: Props) {
  const { value, onChange, request, workflows, flow, setFlow, onError, disabled } = props;
  const { say } = useI18n();
  const mayDropFlow = useMayDropFlow(props);
  const [isOpen, setOpen] = useState(false);
  const [wasOpened, setOpened] = useState(false);
  const { busy, run } = useOneAction();
  const draft = asRecord(value.reply_flow_draft);
  const options = workflows.filter(isApproved);
  const chosen = value.reply_workflow_id;
  const latest = useRef(chosen);
  latest.current = chosen;
  const chosenName = (flow && flow.id === chosen ? flow.name : '') || asText(draft.name);

  /** Opens the flow editor. The editor needs the whole flow, but the campaign may only know the flow's id. */
  async function open() {
    const { journeyApi, readJourney } = await import('../workflows/requests.ts');
    if (draft.id) setFlow(readJourney(draft));
    else if (chosen && flow?.id !== chosen) {
      const search = workflows.find(({ id }) => id === chosen)?.name ?? '';
      const sort = { key: 'updated', direction: 'desc' } as const;
      const { rows } = await journeyApi(request).library({ search, page: 0, sort });
      if (latest.current !== chosen) return; // the owner has chosen another flow meanwhile
      setFlow(rows.find(({ id }) => id === chosen));
    }
    setOpened(true);
    setOpen(true);
  }

  /** The campaign uses the flow that the editor has open: an approved one by its id, any other as a copy of its own. */
  function take(next: OpenFlow | undefined) {
    setFlow(next);
    if (!next || (next.id === chosen && isApproved(next))) return;
    onChange(
      isApproved(next)
        ? { ...value, reply_flow_draft: undefined, reply_workflow_id: next.id }
        : { ...value, reply_flow_draft: next, reply_workflow_id: '' },
    );
  }

  return (
    <>
      <p className="muted">
        {say(
          'The campaign sends the message configured in Message. After a reply, the flow continues from its reply-wait step.',
        )}
      </p>
      <CompactSelect
        label={say('Conversation flow')}
        value={chosen}
        options={[
          { value: '', label: say('Choose an existing flow or create one') },
          ...(chosen && !options.some(({ id }) => id === chosen)
            ? [{ value: chosen, label: chosenName || chosen }]
            : []),
          ...options.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={async (id) => {
          if (!(await mayDropFlow())) return;
          setFlow(undefined);
          setOpen(false);
          setOpened(false);
          onChange({ ...value, reply_workflow_id: id, reply_flow_draft: undefined });
        }}
      />
      {!chosen && !!draft.id && (
        <p role="status">
          {say('“{0}” isn’t approved yet. Prepare it in the flow editor.', [asText(draft.name)])}
        </p>
      )}
      <button
        type="button"
        aria-expanded={isOpen}
        disabled={busy}
        onClick={() =>
          isOpen ? setOpen(false) : run(() => open().catch((failure) => onError(messageOf(failure))))
        }
      >
        {isOpen ? say('Back to campaign setup') : say('Open the flow editor here')}
      </button>
      {wasOpened && (
        <div hidden={!isOpen} className="cmp-flow">
          <Builder
            embedded
            request={request}
            lists={props.lists}
            senders={props.senders}
            templates={props.templates}
            workflows={workflows}
            setWorkflows={() => {}} // not needed: the audience screen reads its workflows again by itself
            selectedWorkflow={flow}
            setSelectedWorkflow={take}
            initialMessage={{
              template_name: value.template_name,
              template_language: value.template_language,
              template_params: value.template_params,
              header_media_url: value.header_media_url,
            }}
            disabled={disabled}
            onBusyChange={props.onBusyChange}
            onUnsavedChange={props.onFlowEdited}
            onMessage={(text, tone) => tone === 'error' && onError(text)}
            onPrepared={(ready) => {
              setFlow(ready);
              onChange({ ...value, reply_workflow_id: ready.id, reply_flow_draft: ready });
              setOpen(false);
            }}
          />
        </div>
      )}
    </>
  );
}
