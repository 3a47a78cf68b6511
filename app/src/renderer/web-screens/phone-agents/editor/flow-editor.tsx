import { useEffect, useId, useImperativeHandle, useRef, useState, type KeyboardEvent, type Ref } from 'react';
import { keyName } from '../../../../shared/shortcut-keys.ts';
import { mergeBeforeSave } from '../../../controls/save-over.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { asList, asRecord } from '../../../screens/host/index.ts';
import {
  Failure,
  Icon,
  EarlierChangesNote,
  UserText,
  Popover,
  RecordAround,
  Switch,
  TabList,
  useConfirmDialog,
  useOneAction,
  useDialogSubject,
  useUnsavedWork,
  useWideScreen,
} from '../../kit/index.ts';
import type { GraphView } from '../../kit/graph/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import {
  ActivityView,
  BusinessConnectionsPanel,
  CapabilitiesPanel,
  FlowSettingsPanel,
  LeadsWorkspace,
  PhoneLinesPanel,
  SaveTemplateDialog,
  Simulator,
  TestCallDialog,
} from '../panels.ts';
import { isSameFlow, type VoiceAgentProfile, type VoiceFlowStep } from '../records.ts';
import type { SimulationRun } from '../simulation.ts';
import { sayPart, storedParts, type AgentParts } from './agent-parts.ts';
import { AuthorChat, useAuthorChat } from './author-chat.tsx';
import { FlowBench, type Side } from './flow-bench.tsx';
import { middleOf } from './flow-canvas.tsx';
import { FlowDiagnostics } from './flow-diagnostics.tsx';
import { checkFlow, publishAgent, saveAgent, type CheckedFlow } from './publishing.ts';
import { ReleasePanel } from './release-panel.tsx';
import { afterPublishing, shownFirst, type Releases } from './releases.ts';
import { flows, type VoiceFlowRevision } from './routes.ts';
import { StepInspector } from './step-inspector.tsx';
import { useAgentDraft } from './use-agent-draft.ts';

export interface FlowEditorHandle {
  /** Whether the editor has unsaved edits. */
  isDirty(): boolean;
  /** Drops the unsaved edits. */
  giveUp(): void;
}

interface Props {
  /** The agent as the list has it, which may be newer than the version that is open here. */
  initial: VoiceAgentProfile;
  onSaved(profile: VoiceAgentProfile): void;
  /** Shows a call that is going on. */
  onLiveCall(callId: string): void;
  onGetNumber(): void;
  ref?: Ref<FlowEditorHandle>;
}

type Tab = 'flow' | 'settings' | 'connections' | 'service' | 'leads' | 'history' | 'phone' | 'revisions';

/** Below this width the side panel lies over the canvas. */
const NARROW = 701;
/** The name of the action that sends the owner's edits. */
const SAVING = 'save';

/** Edits one voice agent: its flow and settings, its connections, and what is published. */
export default function FlowEditor({ initial, onSaved, onLiveCall, onGetNumber, ref }: Props) {
  const { say } = useI18n();
  const confirmDialog = useConfirmDialog();
  const isWide = useWideScreen(NARROW);
  const panelId = useId();
  const box = useRef<HTMLDivElement>(null);
  const canvas = useRef<GraphView>(null);

  const agent = useAgentDraft(initial);
  const { profile, doc, setDoc, enabled, dirty, canUndo, canRedo } = agent;
  const acts = useOneAction((failure) => phoneErrorText(failure, say), box);
  const { run: task, busy, notice, setNotice, error, setError } = acts;
  /** Focuses the canvas, since the undo keys work only within the editor. */
  const focusCanvas = () => box.current?.querySelector<HTMLElement>('.graph')?.focus();
  // after the last undo its button is disabled and loses the focus
  useEffect(() => {
    if (document.activeElement?.matches('.voice-bench-tools > :disabled')) focusCanvas();
  }, [canUndo, canRedo]);

  const [tab, setTab] = useState<Tab>('flow');
  const [selected, setSelected] = useState(doc.start);
  const [side, setSide] = useState<Side>({ mode: 'author', isOpen: isWide });
  const [checked, setChecked] = useState<CheckedFlow>();
  const [releases, setReleases] = useState<Releases>({ all: [] });
  /** The agent's activity, and the conversation that is open in it. */
  const [activity, setActivity] = useState<{ data: Record<string, unknown>; run?: unknown }>();
  const [simulation, setSimulation] = useState<SimulationRun>();
  const [dialog, setDialog] = useDialogSubject<'call' | 'template'>();
  const chat = useAuthorChat(agent.copy.place);

  // --- unsaved work ---
  const [isTabDirty, setTabDirty] = useState(false);
  const isAnyDirty = dirty || isTabDirty;
  const isSent = acts.running === SAVING && !isTabDirty;
  useUnsavedWork(isAnyDirty ? doc.name || say('Voice agent') : '', undefined, isSent, agent.copy);
  const { place } = agent.copy;
  /** Where unsaved changes in the open tab are stored, apart from those of the flow. */
  const tabPlace = { ...place, id: `${place.id}/tab`, isRecord: false };
  useImperativeHandle(ref, () => ({ isDirty: () => isAnyDirty, giveUp: () => endCopies(place) }), [
    isAnyDirty,
    place,
  ]);

  const { followList } = agent;
  useEffect(() => {
    if (!busy) followList(initial);
  }, [initial, busy, followList]);

  // --- tabs and the side panel ---
  const tabs: { id: Tab; label: string }[] = [
    { id: 'flow', label: say('Conversation flow') },
    { id: 'settings', label: say('Settings & knowledge') },
    { id: 'connections', label: say('Connections') },
    { id: 'service', label: say('Capabilities & permissions') },
    { id: 'leads', label: say('Leads & outcomes') },
    { id: 'history', label: say('Activity') },
    { id: 'phone', label: say('Phone') },
    // the view of revisions has no tab, but on a narrow screen the select has to show it as chosen
    ...(tab === 'revisions' && !isWide ? [{ id: tab, label: say('Review & publish') }] : []),
  ];
  /** Opens another tab. If the current one has unsaved edits, the owner decides whether to drop them. */
  async function goTo(next: Tab) {
    if (next === tab) return true;
    const mayGo =
      !isTabDirty ||
      (await confirmDialog({
        title: say('Discard unsaved follow-up edits?'),
        confirmLabel: say('Discard'),
        cancelLabel: say('Keep editing'),
        danger: true,
        dedupeKey: 'voice-agents-tab',
      }));
    if (mayGo) {
      if (isTabDirty) endCopies(tabPlace);
      setTabDirty(false);
      setError('');
      setTab(next);
    }
    return mayGo;
  }
  const openSide = (mode: Side['mode']) => setSide({ mode, isOpen: true });
  function inspectStep(id: string) {
    setSelected(id);
    openSide('step');
  }
  /** Selects a step that may be out of view, and moves the canvas to it. */
  function leadTo(step: VoiceFlowStep | undefined) {
    if (!step) return;
    inspectStep(step.id);
    requestAnimationFrame(() => canvas.current?.centerOn(middleOf(step)));
  }
  async function askInChat(text: string) {
    if (!(await goTo('flow'))) return;
    chat.handOver(text);
    openSide('author');
  }

  // --- requests to the platform ---
  const validate = () =>
    task(async () => {
      if (!(await checkFlow(flows, agent.now, setChecked))) await goTo('flow');
    });
  /** Sends a change. If `send` returns nothing, the flow has faults, which are then shown beside it. */
  const change = (
    send: () => Promise<VoiceAgentProfile | undefined>,
    told: string,
    follow?: (answer: VoiceAgentProfile) => void,
  ) =>
    task(async () => {
      const answer = await agent.copy.send(async () => {
        const saved = await send();
        if (saved) agent.copy.end(); // ended at once, since this editor may be gone after a refresh
        return saved;
      });
      if (!answer) return void (await goTo('flow'));
      agent.takeAnswer(answer);
      onSaved(answer);
      follow?.(answer);
      return told;
    }, SAVING);
  /**
   * The draft to save. If somebody else has changed the same parts, the owner chooses whose changes stay. Undefined if
   * the owner chooses to go on editing.
   */
  async function settled() {
    if (!agent.copy.clashes().length) return agent.now;
    const parts = await mergeBeforeSave<AgentParts>(agent.copy, {
      read: async () => storedParts(profile),
      nameOf: (field) =>
        doc.nodes.find(({ id }) => field.endsWith(` ${id}`))?.title ?? say('Settings & knowledge'),
      sayValue: sayPart,
    });
    return parts && agent.settle(profile, parts);
  }
  async function save() {
    const now = await settled();
    if (now) await change(() => saveAgent(flows, now, setChecked), say('Draft saved'));
  }
  const publish = () =>
    change(
      () => publishAgent(flows, agent.now, setChecked),
      say('Published for new calls. Active calls keep their revision.'),
      (published) => setReleases((now) => afterPublishing(now, published)),
    );
  const restore = (revision: VoiceFlowRevision) =>
    change(
      () => flows.restore(profile, revision),
      say('Revision restored to draft. It is not published yet.'),
      () => chat.setProposal(undefined),
    );
  const review = () =>
    task(async () => {
      const all = await flows.revisions(profile);
      const first = shownFirst(all, profile);
      setReleases({ all, shown: first && (await flows.revision(profile, first.id)) });
      await goTo('revisions');
    });
  const simulate = () =>
    task(async () => {
      setSimulation(await flows.simulate(profile));
      if (await goTo('flow')) openSide('test');
    });
  const openActivity = () =>
    task(async () => {
      const data = await flows.activity(profile);
      if (await goTo('history')) setActivity({ data });
    });
  const setRequestStatus = (request: { id: string; work_version?: number }, status: string) =>
    task(async () => {
      const answer = await flows.setRequestStatus(profile, request, status);
      const data = activity?.data ?? {};
      const requests = asList(data.requests).map((one) =>
        asRecord(one).id === request.id ? { ...asRecord(one), ...answer } : one,
      );
      setActivity({ ...activity, data: { ...data, requests } });
    });

  /** Handles keys only within the editor: a screen that was left stays in the window, and would change unseen. */
  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement;
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
    const isZ = keyName(event.nativeEvent) === 'Z';
    const isTyping = target.matches(
      'input:not([type=checkbox], [type=range]), textarea, select, [contenteditable=true]',
    );
    if (!isCommand || !isZ || isTyping || busy || target.closest('dialog')) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.shiftKey) agent.redo();
    else agent.undo();
  }

  const active = simulation && isSameFlow(doc, simulation.document) ? simulation.state.node : undefined;
  const about = [
    say('Draft {0}', [profile.version]),
    profile.published_id ? say('Published revision available') : say('Not published'),
    ...(dirty ? [say('Unsaved changes')] : []),
  ];

  return (
    <RecordAround value={place}>
      <div ref={box} className="voice-editor" aria-busy={busy} onKeyDown={onKeyDown} onBlur={agent.endTyping}>
        <header className="voice-toolbar">
          <div>
            <h2>
              <UserText text={doc.name} />
            </h2>
            <p className="muted" data-state={dirty ? 'edited' : 'saved'}>
              {about.join(' · ')}
            </p>
          </div>
          <div className="ns-row">
            <button type="button" disabled={busy || !dirty} onClick={save}>
              {say('Save')}
            </button>
            <button type="button" disabled={busy || dirty || !enabled} onClick={simulate}>
              {say('Chat simulation')}
            </button>
            <button type="button" disabled={busy} onClick={review}>
              {say('Review & publish')}
            </button>
            <button type="button" className="primary" disabled={busy} onClick={() => setDialog('call')}>
              <Icon name="phone" /> {say('Call me for a test')}
            </button>
            <Popover
              face={<Icon name="more" />}
              className="ghost"
              aria-label={say('More actions')}
              data-tip={say('More actions')}
            >
              {(close) => (
                <button
                  type="button"
                  className="ghost"
                  disabled={busy}
                  onClick={() => {
                    close();
                    setDialog('template');
                  }}
                >
                  {say('Save as template')}
                </button>
              )}
            </Popover>
          </div>
        </header>
        <EarlierChangesNote copy={{ ...agent.copy, discard: () => agent.discard(initial) }} />
        {error ? (
          <Failure>{error}</Failure>
        ) : (
          notice &&
          !dirty && (
            <p className="voice-notice" role="status">
              {notice}
            </p>
          )
        )}
        <FlowDiagnostics
          report={checked?.doc === doc ? checked.report : undefined}
          doc={doc}
          onSelect={async (id) => {
            const step = doc.nodes.find((one) => one.id === id);
            if (await goTo(id ? 'flow' : 'settings')) leadTo(step);
          }}
        />
        <fieldset className="voice-lock" disabled={busy}>
          <TabList
            label={say('Parts of the agent')}
            items={tabs}
            current={tab}
            foldsUnder={600}
            panelId={() => panelId}
            onChange={(next) => void (next === 'history' ? openActivity() : goTo(next))}
          />
        </fieldset>
        <div
          id={panelId}
          role="tabpanel"
          aria-label={tabs.find(({ id }) => id === tab)?.label}
          data-panel={tab}
        >
          <RecordAround value={tabPlace}>
            {/* the tab "Connections" locks itself, since its pause button has to work at any time */}
            <fieldset className="voice-lock" disabled={busy && tab !== 'connections'}>
              {tab === 'flow' && (
                <FlowBench
                  {...{ agent, canvas, busy, isWide, selected, active, side }}
                  onSelect={inspectStep}
                  onAdded={leadTo}
                  onTopicSelect={() => void goTo('settings')}
                  onValidate={validate}
                  onSide={setSide}
                >
                  {side.mode === 'author' && (
                    <AuthorChat
                      {...{ chat, profile, doc, dirty, busy, task }}
                      onPreview={(proposed) => {
                        setDoc(proposed);
                        setSelected(proposed.start);
                        focusCanvas();
                      }}
                    />
                  )}
                  {side.mode === 'step' && (
                    <StepInspector
                      document={doc}
                      selected={selected}
                      onChange={setDoc}
                      onSelect={setSelected}
                    />
                  )}
                  {side.mode === 'test' && (
                    <Simulator
                      {...{ doc, dirty, enabled, busy, task }}
                      run={simulation}
                      setRun={setSimulation}
                      onStart={simulate}
                    />
                  )}
                </FlowBench>
              )}
              {tab === 'settings' && (
                <>
                  <Switch
                    label={say('Agent enabled — disable and save to stop active calls too')}
                    checked={enabled}
                    onChange={agent.setEnabled}
                  />
                  <FlowSettingsPanel doc={doc} setDoc={setDoc} />
                </>
              )}
              {tab === 'connections' && (
                <BusinessConnectionsPanel
                  profile={profile}
                  doc={doc}
                  setDoc={setDoc}
                  busy={busy}
                  task={task}
                  stop={acts.stop}
                  onMoved={() => setError('')}
                />
              )}
              {tab === 'service' && (
                <CapabilitiesPanel
                  profile={profile}
                  onDirty={setTabDirty}
                  onTest={simulate}
                  onDesign={(text) => void askInChat(text)}
                />
              )}
              {tab === 'leads' && (
                <LeadsWorkspace
                  profile={profile}
                  dirty={dirty}
                  onDirty={setTabDirty}
                  onRefine={(text) =>
                    void askInChat(
                      say(
                        'Propose a draft improvement using this recommendation, preserving existing grants and connections: {0}',
                        [text],
                      ),
                    )
                  }
                />
              )}
              {tab === 'history' && (
                <ActivityView
                  data={activity?.data}
                  run={activity?.run}
                  onInspect={(id) =>
                    void task(async () => {
                      const run = await flows.run(id);
                      setActivity((now) => now && { ...now, run });
                    })
                  }
                  onStatus={setRequestStatus}
                  onClose={() => setActivity((now) => now && { data: now.data })}
                />
              )}
              {tab === 'phone' && (
                <PhoneLinesPanel
                  profile={profile}
                  dirty={dirty}
                  enabled={enabled}
                  busy={busy}
                  task={task}
                  onTestCall={() => setDialog('call')}
                  onGetNumber={onGetNumber}
                />
              )}
              {tab === 'revisions' && (
                <ReleasePanel
                  revisions={releases.all}
                  selected={releases.shown}
                  profile={profile}
                  doc={doc}
                  dirty={dirty}
                  onChoose={(id) =>
                    void task(async () => {
                      const shown = await flows.revision(profile, id);
                      setReleases((now) => ({ ...now, shown }));
                    })
                  }
                  onRestore={restore}
                  onPublish={publish}
                />
              )}
            </fieldset>
          </RecordAround>
        </div>
        {dialog === 'call' && (
          <TestCallDialog
            profile={profile}
            dirty={dirty}
            onClose={() => setDialog(undefined)}
            onReview={() => {
              setDialog(undefined);
              void review();
            }}
            onStarted={(callId) => {
              setDialog(undefined);
              onLiveCall(callId);
            }}
          />
        )}
        {dialog === 'template' && (
          <SaveTemplateDialog
            doc={doc}
            onClose={() => setDialog(undefined)}
            onSaved={({ name }) => {
              setDialog(undefined);
              setNotice(say('Template saved to your library: {0}', [name]));
            }}
          />
        )}
      </div>
    </RecordAround>
  );
}
