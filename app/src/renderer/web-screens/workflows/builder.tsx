import './workflows.css';
import { useMemo } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { useCopyOf, useOneAction, useWorkingCopy, type RunAction } from '../kit/index.ts';
import type { Request } from '../messages/requests.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n } from '../runtime/index.ts';
import { useJourneyWords } from './words.ts';
import { JourneyEditor } from './editor/editor.tsx';
import { JourneyLibrary } from './library.tsx';
import { defaultNodeData, type Data, type JourneyGraph } from './model/graph.ts';
import { journeyApi, type JourneyWorkflow } from './requests.ts';

type Listed = Pick<JourneyWorkflow, 'id' | 'name' | 'status'>;

interface Props {
  request: Request;
  lists: { id: string; name: string }[];
  senders: WhatsAppNumber[];
  templates: MessageTemplate[];
  /** Workflows that a step can run. */
  workflows: Listed[];
  setWorkflows(change: (before: Listed[]) => Listed[]): void;
  /** The open workflow. The parent keeps it, so that it stays open when the parent reads its lists again. */
  selectedWorkflow: JourneyWorkflow | undefined;
  setSelectedWorkflow(journey: JourneyWorkflow | undefined): void;
  /** True within the campaign composer, which provides the journey and gets it back once it is approved. */
  embedded?: boolean;
  /** The campaign's message, for the first step of a blank journey. */
  initialMessage?: Data;
  disabled?: boolean;
  onMessage(text: string, tone?: 'error'): void;
  onPrepared?(journey: JourneyWorkflow): void;
  onBusyChange?(busy: boolean): void;
  /** Tells whether the open workflow has unsaved changes. */
  onUnsavedChange?(isUnsaved: boolean): void;
}

/** The journeys of a business: all of them, or the open one in its editor. */
export default function AudienceWorkflowBuilder(props: Props) {
  const { request, selectedWorkflow: open, setSelectedWorkflow, setWorkflows, initialMessage } = props;
  const { embedded = false, disabled = false, onMessage, onPrepared, onBusyChange } = props;
  const { lang } = useI18n();
  const tx = useJourneyWords();
  const api = useMemo(() => journeyApi(request), [request]);
  const { busy, error, ...one } = useOneAction();
  const described = useWorkingCopy(useCopyOf()('described workflow'), () => ({ prompt: '' }));
  const { prompt } = described.value;

  const run: RunAction = (step) =>
    one.run(async () => {
      onBusyChange?.(true);
      try {
        return await step();
      } catch (failure) {
        onMessage(messageOf(failure), 'error');
        throw failure;
      } finally {
        onBusyChange?.(false);
      }
    });
  function take(journey: JourneyWorkflow) {
    setWorkflows((before) => [journey, ...before.filter(({ id }) => id !== journey.id)]);
    setSelectedWorkflow(journey);
  }
  const create = (name: string, graph: Pick<JourneyGraph, 'nodes' | 'edges'>) =>
    run(async () => take(await api.create(name, graph)));

  function createBlank() {
    const step = (id: string, type: string, x: number, data: Data) => ({
      ...{ id, type, label: tx(`workflow.node.${type}`), position: { x, y: 220 }, data },
    });
    return create(tx('workflow.defaultName'), {
      nodes: [
        step('first_template', 'whatsapp_template', 120, {
          ...defaultNodeData('whatsapp_template'),
          ...initialMessage,
        }),
        step('wait_reply', 'wait_reply', 500, {}),
      ],
      edges: [
        {
          id: 'e_template_wait',
          source: 'first_template',
          target: 'wait_reply',
          label: tx('workflow.edge.sent'),
          condition: {},
        },
      ],
    });
  }
  const draft = () =>
    run(() =>
      described.send(async () => {
        take(await api.draft({ prompt, name: prompt.slice(0, 60), language: lang }));
        described.discard();
      }),
    );

  if (!open)
    return (
      <JourneyLibrary
        api={api}
        busy={busy || disabled}
        error={error}
        prompt={prompt}
        onPrompt={(text) => described.set({ prompt: text })}
        onOpen={setSelectedWorkflow}
        onCreate={createBlank}
        onStarter={embedded ? undefined : ({ name, graph }) => void create(name, graph)}
        onCreateWithAgent={draft}
      />
    );
  return (
    <JourneyEditor
      key={open.id}
      api={api}
      journey={open}
      lists={props.lists}
      senders={props.senders}
      templates={props.templates}
      workflows={props.workflows}
      embedded={embedded}
      disabled={disabled}
      busy={busy}
      run={run}
      onMessage={onMessage}
      onChanged={take}
      onPrepared={onPrepared}
      onUnsavedChange={props.onUnsavedChange}
      onClose={() => {
        props.onUnsavedChange?.(false); // the workflow's edits were saved or discarded
        setSelectedWorkflow(undefined);
      }}
      createBlank={createBlank}
    />
  );
}
