import {
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useRef,
  useState,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { asList, asRecord } from '../../../screens/host/index.ts';
import {
  formatCount,
  Icon,
  Own,
  Popover,
  Switch,
  TabList,
  useConfirmDialog,
  useFocusBack,
  useUnsavedWork,
  useWideScreen,
} from '../../kit/index.ts';
import type { GraphView } from '../../kit/graph/index.ts';
import { useI18n } from '../../runtime/index.ts';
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
import {
  isSameFlow,
  type VoiceAgentProfile,
  type VoiceFlowDocument,
  type VoiceFlowStep,
} from '../records.ts';
import type { SimulationRun } from '../simulation.ts';
import { arrangeFlow } from './arrange-flow.ts';
import { AuthorChat, useAuthorChat } from './author-chat.tsx';
import { FlowCanvas, middleOf } from './flow-canvas.tsx';
import { FlowDiagnostics } from './flow-diagnostics.tsx';
import { useFlowHistory } from './flow-history.ts';
import { useFlowTask } from './flow-task.ts';
import { ReleasePanel } from './release-panel.tsx';
import { flows, type FlowValidationReport, type RevisionRow, type VoiceFlowRevision } from './routes.ts';
import { newStep } from './step-edits.ts';
import { StepInspector } from './step-inspector.tsx';

export interface FlowEditorHandle {
  /** Whether anything in it is stored nowhere. */
  isDirty(): boolean;
}

interface Props {
  /** As the list holds it. It may be newer than what is open here. */
  initial: VoiceAgentProfile;
  onSaved(profile: VoiceAgentProfile): void;
  /** Shows a call while it goes on. */
  onLiveCall(callId: string): void;
  onGetNumber(): void;
  ref?: Ref<FlowEditorHandle>;
}

type Tab = 'flow' | 'settings' | 'connections' | 'service' | 'leads' | 'history' | 'phone' | 'revisions';
type Side = 'author' | 'step' | 'test';

/** The width under which the side panel lies over the canvas. */
const NARROW = 701;

/** One voice agent: its draft, what was saved of it, and what callers hear. */
export default function FlowEditor({ initial, onSaved, onLiveCall, onGetNumber, ref }: Props) {
  const { say, lang } = useI18n();
  const confirmDialog = useConfirmDialog();
  const isWide = useWideScreen(NARROW);
  const panelId = useId();
  const box = useRef<HTMLDivElement>(null);
  const canvas = useRef<GraphView>(null);

  const [profile, setProfile] = useState(initial);
  const { doc, setDoc, undo, redo, canUndo, canRedo, endTyping } = useFlowHistory(profile.draft);
  const [enabled, setEnabled] = useState(profile.enabled);
  const { task, busy, error, forgetError, notice, setNotice } = useFlowTask();
  useFocusBack(busy, box);
  /** Where the keys for undo are heard. */
  const focusCanvas = () => box.current?.querySelector<HTMLElement>('.graph')?.focus();
  // after the last undo its button can't hold the focus
  useEffect(() => {
    if (document.activeElement?.matches('.voice-bench-tools > :disabled')) focusCanvas();
  }, [canUndo, canRedo]);

  const [tab, setTab] = useState<Tab>('flow');
  const [selected, setSelected] = useState(doc.start);
  const [side, setSide] = useState<Side>('author');
  const [isSideOpen, setSideOpen] = useState(isWide);
  const [checked, setChecked] = useState<{ doc: VoiceFlowDocument; report: FlowValidationReport }>();
  const [revisions, setRevisions] = useState<RevisionRow[]>([]);
  const [revision, setRevision] = useState<VoiceFlowRevision>();
  const [activity, setActivity] = useState<Record<string, unknown>>();
  const [inspected, setInspected] = useState<unknown>();
  const [simulation, setSimulation] = useState<SimulationRun>();
  const [dialog, setDialog] = useState<'call' | 'template'>();
  const chat = useAuthorChat();

  // --- what is stored nowhere ---
  const dirty = !isSameFlow(doc, profile.draft) || enabled !== profile.enabled;
  const [isTabDirty, setTabDirty] = useState(false);
  const isAnyDirty = dirty || isTabDirty;
  useUnsavedWork(isAnyDirty ? doc.name || say('Voice agent') : '');
  useImperativeHandle(ref, () => ({ isDirty: () => isAnyDirty }), [isAnyDirty]);

  function takeProfile(answer: VoiceAgentProfile) {
    setProfile(answer);
    setDoc(answer.draft);
    setEnabled(answer.enabled);
    onSaved(answer);
  }
  // somebody has changed it elsewhere, or a save's answer was lost, and nothing here would be lost
  const followList = useEffectEvent(() => {
    const isHeld = enabled === initial.enabled && isSameFlow(doc, initial.draft);
    if (initial.version <= profile.version || (dirty && !isHeld) || busy) return;
    setProfile(initial);
    setDoc(initial.draft);
    setEnabled(initial.enabled);
  });
  useEffect(() => followList(), [initial.version]);

  // --- tabs and the side panel ---
  const tabs: { id: Tab; label: string }[] = [
    { id: 'flow', label: say('Conversation flow') },
    { id: 'settings', label: say('Settings & knowledge') },
    { id: 'connections', label: say('Connections') },
    { id: 'service', label: say('Capabilities & permissions') },
    { id: 'leads', label: say('Leads & outcomes') },
    { id: 'history', label: say('Activity') },
    { id: 'phone', label: say('Phone') },
    // it has no tab of its own, and a folded list of tabs must not show another as chosen
    ...(tab === 'revisions' && !isWide ? [{ id: tab, label: say('Review & publish') }] : []),
  ];
  /** Edits of the tab that is left are let go by the owner, or it stays. */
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
      setTabDirty(false);
      forgetError();
      setTab(next);
    }
    return mayGo;
  }
  function openSide(next: Side) {
    setSide(next);
    setSideOpen(true);
  }
  function inspectStep(id: string) {
    setSelected(id);
    openSide('step');
  }
  /** For a step that isn't under the owner's hand, and may be far away. */
  function leadTo(step: VoiceFlowStep | undefined) {
    if (!step) return;
    inspectStep(step.id);
    requestAnimationFrame(() => canvas.current?.centerOn(middleOf(step)));
  }
  function arrange() {
    setDoc(arrangeFlow);
    requestAnimationFrame(() => canvas.current?.fit());
  }
  async function askInChat(text: string) {
    if (!(await goTo('flow'))) return;
    chat.handOver(text);
    openSide('author');
  }

  // --- what is asked of the platform ---
  async function isValid() {
    const report = await flows.validate(doc);
    setChecked({ doc, report });
    if (!report.valid) await goTo('flow');
    return report.valid;
  }
  const save = () =>
    task(async () => {
      if (!(await isValid())) return;
      takeProfile(await flows.save(profile, doc, enabled));
      setNotice(say('Draft saved'));
    });
  const review = () =>
    task(async () => {
      const all = await flows.revisions(profile);
      const first = all.find(({ id }) => id === profile.published_id) ?? all[0];
      const shown = first && (await flows.revision(profile, first.id));
      setRevisions(all);
      setRevision(shown);
      await goTo('revisions');
    });
  const publish = () =>
    task(async () => {
      if (!(await isValid())) return;
      const published = await flows.publish(profile);
      takeProfile(published);
      setNotice(say('Published for new calls. Active calls keep their revision.'));
      const now = { id: published.published_id, created_at: new Date().toISOString() };
      setRevisions((all) => [now, ...all.filter(({ id }) => id !== now.id)]);
      setRevision({ ...now, document: published.draft });
    });
  const restore = (id: string) =>
    task(async () => {
      takeProfile(await flows.restore(profile, id));
      chat.setProposal(undefined);
      setNotice(say('Revision restored to draft. It is not published yet.'));
    });
  const simulate = () =>
    task(async () => {
      setSimulation(await flows.simulate(profile));
      if (await goTo('flow')) openSide('test');
    });
  const openActivity = () =>
    task(async () => {
      const fresh = await flows.activity(profile);
      if (!(await goTo('history'))) return;
      setActivity(fresh);
      setInspected(undefined);
    });
  const setRequestStatus = (request: { id: string; work_version?: number }, status: string) =>
    task(async () => {
      const answer = await flows.setRequestStatus(profile, request, status);
      const requests = asList(activity?.requests).map((one) =>
        asRecord(one).id === request.id ? { ...asRecord(one), ...answer } : one,
      );
      setActivity({ ...activity, requests });
    });

  function addStep() {
    const step = newStep(doc, say('New step'));
    setDoc({ ...doc, nodes: [...doc.nodes, step] });
    leadTo(step);
  }

  /** Only here: the screen stays in the window, and would change a flow that nobody sees. */
  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement;
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
    // the letters are others on a Hebrew keyboard, and only then the place of the key counts
    const isZ = /^[a-z]$/i.test(event.key) ? /^z$/i.test(event.key) : event.code === 'KeyZ';
    const isTyping = target.matches(
      'input:not([type=checkbox], [type=range]), textarea, select, [contenteditable=true]',
    );
    if (!isCommand || !isZ || isTyping || busy || target.closest('dialog')) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.shiftKey) redo();
    else undo();
  }

  const steps = formatCount(doc.nodes.length, lang);
  const topics = formatCount(doc.topics.length, lang);
  const active = simulation && isSameFlow(doc, simulation.document) ? simulation.state.node : undefined;
  const about = [
    say('Draft {0}', [profile.version]),
    profile.published_id ? say('Published revision available') : say('Not published'),
    ...(dirty ? [say('Unsaved changes')] : []),
  ];

  return (
    <div
      ref={box}
      className="voice-editor"
      data-record={profile.id}
      aria-busy={busy}
      onKeyDown={onKeyDown}
      onBlur={endTyping}
    >
      <header className="voice-toolbar">
        <div>
          <h2>
            <Own text={doc.name} />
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
      {error ? (
        <p className="failure" role="alert">
          {error}
        </p>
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
        <fieldset className="voice-lock" disabled={busy}>
          {tab === 'flow' && (
            <div className={`voice-bench ${isSideOpen ? 'has-side' : ''} ${isWide ? '' : 'is-narrow'}`}>
              <div className="voice-bench-tools">
                <span className="muted">
                  {doc.topics.length === 1
                    ? say('{0} steps · 1 global topic', [steps])
                    : say('{0} steps · {1} global topics', [steps, topics])}
                </span>
                <button
                  type="button"
                  className="ghost"
                  aria-label={say('Undo')}
                  data-tip={say('Undo · Ctrl Z')}
                  disabled={!canUndo}
                  onClick={undo}
                >
                  <Icon name="undo" turns />
                </button>
                <button
                  type="button"
                  className="ghost"
                  aria-label={say('Redo')}
                  data-tip={say('Redo · Ctrl Shift Z')}
                  disabled={!canRedo}
                  onClick={redo}
                >
                  <Icon name="redo" turns />
                </button>
                <button type="button" className="ghost" onClick={arrange}>
                  {say('Arrange flow')}
                </button>
                <button type="button" className="ghost" onClick={() => task(isValid)}>
                  {say('Validate flow')}
                </button>
                <button type="button" onClick={addStep}>
                  <Icon name="plus" /> {say('Step')}
                </button>
                {!isSideOpen && (
                  <button type="button" onClick={() => setSideOpen(true)}>
                    {say('Open editor')}
                  </button>
                )}
              </div>
              <FlowCanvas
                ref={canvas}
                document={doc}
                disabled={busy}
                selected={selected}
                active={active}
                onSelect={inspectStep}
                onChange={setDoc}
                onTopicSelect={() => void goTo('settings')}
              />
              {isSideOpen && (
                <aside className="voice-side" aria-label={say('Editor')}>
                  <div className="voice-side-head">
                    <TabList<Side>
                      label={say('Editor')}
                      items={[
                        { id: 'author', label: say('Build by chat') },
                        { id: 'step', label: say('Edit step') },
                        { id: 'test', label: say('Simulator') },
                      ]}
                      current={side}
                      onChange={setSide}
                    />
                    <button
                      type="button"
                      className="ghost tiny-btn"
                      aria-label={say('Close panel')}
                      data-tip={say('Close panel')}
                      onClick={() => setSideOpen(false)}
                    >
                      <Icon name="close" size={14} />
                    </button>
                  </div>
                  <div className="voice-side-body">
                    {side === 'author' && (
                      <AuthorChat
                        chat={chat}
                        profile={profile}
                        doc={doc}
                        dirty={dirty}
                        busy={busy}
                        task={task}
                        onPreview={(proposed) => {
                          setDoc(proposed);
                          setSelected(proposed.start);
                          focusCanvas();
                        }}
                      />
                    )}
                    {side === 'step' && (
                      <StepInspector
                        document={doc}
                        selected={selected}
                        onChange={setDoc}
                        onSelect={setSelected}
                      />
                    )}
                    {side === 'test' && (
                      <Simulator
                        doc={doc}
                        dirty={dirty}
                        enabled={enabled}
                        busy={busy}
                        task={task}
                        run={simulation}
                        setRun={setSimulation}
                        onStart={simulate}
                      />
                    )}
                  </div>
                </aside>
              )}
            </div>
          )}
          {tab === 'settings' && (
            <>
              <Switch
                label={say('Agent enabled — disable and save to stop active calls too')}
                checked={enabled}
                onChange={setEnabled}
              />
              <FlowSettingsPanel doc={doc} setDoc={setDoc} />
            </>
          )}
          {tab === 'connections' && (
            <BusinessConnectionsPanel
              profile={profile}
              doc={doc}
              setDoc={setDoc}
              task={task}
              onMoved={forgetError}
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
              data={activity}
              run={inspected}
              onInspect={(id) => void task(async () => setInspected(await flows.run(id)))}
              onStatus={setRequestStatus}
              onClose={() => setInspected(undefined)}
            />
          )}
          {tab === 'phone' && (
            <PhoneLinesPanel
              profile={profile}
              dirty={dirty}
              enabled={enabled}
              busy={busy}
              task={task}
              setNotice={setNotice}
              onTestCall={() => setDialog('call')}
              onGetNumber={onGetNumber}
            />
          )}
          {tab === 'revisions' && (
            <ReleasePanel
              revisions={revisions}
              selected={revision}
              profile={profile}
              doc={doc}
              dirty={dirty}
              onChoose={(id) => void task(async () => setRevision(await flows.revision(profile, id)))}
              onRestore={restore}
              onPublish={publish}
            />
          )}
        </fieldset>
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
          task={task}
          busy={busy}
          onClose={() => setDialog(undefined)}
          onSaved={({ name }) => {
            setDialog(undefined);
            setNotice(say('Template saved to your library: {0}', [name]));
          }}
        />
      )}
    </div>
  );
}
