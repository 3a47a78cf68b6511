import {
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
} from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { keyName } from '../../../../shared/shortcut-keys.ts';
import { openMenu } from '../../../controls/floating-menu.ts';
import { isFocusLost } from '../../../controls/lost-focus.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { asText } from '../../../screens/host/index.ts';
import { isComposing, withKeysHere } from '../../../shared/keys.ts';
import {
  GraphCanvas,
  ZoomBar,
  type GraphPoint,
  type GraphSelection,
  type GraphView,
} from '../../kit/graph/index.ts';
import {
  BackButton,
  Icon,
  EarlierChangesNote,
  IconButton,
  RecordAround,
  statusTone,
  TabList,
  TextInput,
  ToneBadge,
  useFocusBack,
  useAsShown,
  useConfirmDialog,
  useUnsavedWork,
  useWorkingCopy,
  type RunAction,
} from '../../kit/index.ts';
import type { MessageTemplate } from '../../messages/templates.ts';
import type { WhatsAppNumber } from '../../messages/whatsapp-accounts.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { SelectionPanel } from '../inspector/selection-panel.tsx';
import { validateJourney } from '../model/checks.ts';
import { addNode, connect, deleteSelected, patchNode, placeBeside, type Edit } from '../model/edits.ts';
import { JOURNEY_NODE_TYPES, layoutJourney, mirrorForCanvas, normalizeJourneyGraph } from '../model/graph.ts';
import { approveJourney, checkJourney } from '../approving.ts';
import { launchSummary } from '../launch-summary.ts';
import { launchJourney, newLaunch, type LaunchReach } from '../launching.ts';
import { JourneyLaunchPanel } from '../panels/launch.tsx';
import { JourneyPreviewPanel } from '../panels/preview.tsx';
import { JourneyCountersPanel, JourneyTracePanel } from '../panels/results.tsx';
import { JourneyValidationPanel, type Validation } from '../panels/validation.tsx';
import { JourneyVersionsPanel, versionsIn, withVersion, type JourneyVersion } from '../panels/versions.tsx';
import type { JourneyApi, JourneyWorkflow } from '../requests.ts';
import { journeyMenu } from './menu.ts';
import { InspectStep, JourneyNodeCard } from './node-card.tsx';
import type { Panel } from './open-journey.ts';
import { JourneyCommandPalette, JourneyShortcuts } from './step-finder.tsx';
import { shownJourney, storeJourney, textsOfMessages } from './store-journey.ts';
import { toCanvasEdges, toCanvasNodes } from './to-canvas.ts';
import { useFigures } from './use-figures.ts';
import { useOpenJourney } from './use-open-journey.ts';
import { useSenderTemplates } from './use-sender-templates.ts';

interface EditorProps {
  api: JourneyApi;
  journey: JourneyWorkflow;
  lists: { id: string; name: string }[];
  senders: WhatsAppNumber[];
  templates: MessageTemplate[];
  workflows: { id: string; name: string; status: string }[];
  /** Whether the journey is part of a campaign, which launches it. Only approved templates are then offered. */
  embedded: boolean;
  disabled: boolean;
  busy: boolean;
  /** Runs one action at a time. If the action fails, the builder shows why. */
  run: RunAction;
  onMessage(text: string): void;
  /** Called with a newer version of the journey, as the platform has it. */
  onChanged(journey: JourneyWorkflow): void;
  onPrepared?(journey: JourneyWorkflow): void;
  onUnsavedChange?(isUnsaved: boolean): void;
  /** Goes back to all journeys, after unsaved edits were saved or discarded. */
  onClose(): void;
  createBlank(): void;
}

/** One journey: its steps on a canvas, and beside them the settings of the selected step or another panel. */
export function JourneyEditor(props: EditorProps) {
  const { api, journey, lists, senders, workflows, embedded, disabled, busy, run } = props;
  const { onMessage, onChanged, onPrepared, onClose, createBlank } = props;
  const speech = useI18n();
  const { say, dir, lang } = speech;
  const tx = useJourneyWords();
  const id = useId();
  const doc = useOpenJourney(journey, tx);
  const { graph, selected, panel, showPanel, isDirty } = doc;
  const [validation, setValidation] = useState<Validation>({ ran: false, issues: [] });
  const launchCopy = useWorkingCopy(
    { ...doc.copy.place, id: `${doc.copy.place.id}/launch`, isRecord: false },
    newLaunch,
  );
  const { value: launchForm } = launchCopy;
  const [runId, setRunId] = useState('');
  const [finder, setFinder] = useState<'steps' | 'keys'>();
  const confirm = useConfirmDialog();
  const isAsShown = useAsShown();
  const canvas = useRef<GraphView>(null);
  const box = useRef<HTMLDivElement>(null);
  const isLocked = busy || disabled;
  useFocusBack(busy, box);

  // the button that opened the editor is gone: the canvas takes the focus, so that its keys work
  useEffect(() => {
    const steps = box.current?.querySelector<HTMLElement>('.graph');
    if (isFocusLost()) steps?.focus({ preventScroll: true });
  }, []);

  // a change between left-to-right and right-to-left mirrors the steps, so the view has to follow
  const shownDir = useRef(dir);
  useEffect(() => {
    if (shownDir.current === dir) return;
    shownDir.current = dir;
    canvas.current?.fit();
  }, [dir]);

  const [isSaving, setSaving] = useState(false);
  const name = isDirty ? doc.name || tx('workflow.defaultName') : '';
  const mayLeave = useUnsavedWork(name, undefined, isSaving, doc.copy);
  async function leave() {
    if (!(await mayLeave())) return;
    if (isDirty) endCopies(doc.copy.place); // if there were no edits, the owner wasn't asked, so half-typed forms stay
    onClose();
  }
  function discard() {
    doc.discard();
    launchCopy.discard();
  }
  const tellUnsaved = useEffectEvent((isUnsaved: boolean) => props.onUnsavedChange?.(isUnsaved));
  useEffect(() => tellUnsaved(isDirty), [isDirty]);
  const { runs, error: runsError, readAgain } = useFigures(api, journey, doc, panel === 'runs');
  const shownRun = runs.find((one) => one.id === runId) ?? runs[0];
  // the run that is shown stays on display when a newer run appears above it, since the owner may be about to stop it
  if (shownRun && shownRun.id !== runId) setRunId(shownRun.id);
  const ofSender = useSenderTemplates(
    api,
    senders.find((one) => one.id === launchForm.sender_phone_number_id),
    props.templates,
  );
  const templates = ofSender.all;

  const apply = (edit: Edit | undefined) => void (edit && !isLocked && doc.apply(edit));
  const removeSelected = () => apply(deleteSelected(graph, selected));

  function check() {
    const issues = validateJourney(graph, tx, say, templates);
    setValidation({ ran: false, issues });
    return issues;
  }
  const validate = () =>
    run(async () => {
      const ours = check();
      showPanel('validate');
      setValidation({ ran: true, issues: await checkJourney(api, { graph, ours, lang }) });
    });

  function keep(saved: JourneyWorkflow) {
    doc.saved(saved);
    onChanged(saved);
  }
  async function store(settingsOf?: Parameters<typeof storeJourney>[1]['settingsOf']) {
    const saved = await storeJourney(api, { journey, doc, tx, say, settingsOf });
    if (saved) keep(saved);
    return saved;
  }
  const saveNow = (told: string, settingsOf?: Parameters<typeof store>[0]) =>
    run(async () => {
      setSaving(true);
      const saved = await store(settingsOf).finally(() => setSaving(false));
      if (saved) onMessage(told);
    });

  function take(answer: JourneyWorkflow) {
    doc.replace(answer);
    onChanged(answer);
  }
  function refuse(): never {
    showPanel('validate');
    throw new Error(tx('workflow.validationBlocked'));
  }

  /** Whether the owner sees the current journey, and the WhatsApp templates, which aren't stored in it. */
  function isJourneyShown() {
    const shown = shownJourney(api, { journey, doc, tx }, onChanged);
    let written = templates;
    return isAsShown({
      seen: { parts: shown.seen, texts: textsOfMessages(graph, templates) },
      async read() {
        const [parts, now] = await Promise.all([shown.read(), ofSender.load()]);
        written = now;
        return { parts, texts: textsOfMessages(graph, now) };
      },
      show(now) {
        ofSender.put(written);
        shown.show(now?.parts);
      },
    });
  }
  const prepare = () =>
    run(async () => {
      if (!(await isJourneyShown())) return;
      const { hasErrors, approved } = await approveJourney(api, { ours: check(), save: store });
      if (hasErrors) refuse();
      if (!approved) return;
      take(approved);
      onPrepared?.(approved);
      if (!embedded) showPanel('launch');
      onMessage(say('Workflow approved'));
    });

  const launch = () =>
    run(async () => {
      if (!launchForm.list_id) throw new Error(tx('option.selectList'));
      const opened = { journey, graph, ours: check(), lang };
      const { errors, launched } = await launchJourney(api, opened, launchForm, {
        isWanted(body, reach, before) {
          const told = (to: LaunchReach) => launchSummary(body, { lists, senders, reach: to }, speech);
          return confirm({
            title: say('Launch this workflow?'),
            message: told(reach),
            before: before && told(before),
            confirmLabel: tx('workflow.launch'),
          });
        },
        isShown: isJourneyShown,
      });
      if (errors) {
        setValidation({ ran: true, issues: errors });
        refuse();
      }
      if (!launched) return;
      launchCopy.discard();
      take(launched);
      showPanel('runs');
      onMessage(say('Workflow launched'));
      await readAgain();
      setRunId(''); // shows the newest run
    });

  const arrange = () => {
    if (isLocked) return;
    doc.changeGraph((now) => layoutJourney(now, canvas.current?.heights()));
    requestAnimationFrame(() => canvas.current?.fit());
  };
  const restore = (version: JourneyVersion) => {
    if (!isLocked) doc.apply({ graph: normalizeJourneyGraph(version.graph, tx) });
  };

  /** Adds a step at `point`, else beside the step `on`, else in the visible part of the canvas. */
  function addStep(type: string, point?: GraphPoint, on = selected.node ?? '') {
    const middle = () => {
      const { left, top, width, height } = box.current!.querySelector('.graph')!.getBoundingClientRect();
      return canvas.current!.pointAt({ x: left + width / 3, y: top + height / 3 });
    };
    const beside = point ? undefined : placeBeside(graph, on);
    apply(addNode(graph, type, beside ?? mirrorForCanvas(point ?? middle(), dir), on, tx));
  }

  function openMenuAt(what: GraphSelection, at: GraphPoint) {
    if (isLocked) return;
    const point = canvas.current?.pointAt(at);
    const add = (type: string) => addStep(type, point, what.node ?? '');
    openMenu(box.current!, journeyMenu(graph, what, { tx, apply, addStep: add }), { at });
  }

  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement;
    if (isComposing(event.nativeEvent) || target.closest('dialog')) return;
    const isField = target.matches('input, textarea, select, [contenteditable]');
    const isCommand = event.ctrlKey || event.metaKey;
    const key = event.key === '?' ? '?' : keyName(event.nativeEvent);
    const deeds: Record<string, (() => unknown) | false> = isCommand
      ? {
          K: !event.shiftKey && (() => setFinder('steps')),
          S: () => saveNow(say('Saved')),
          Z: !isField && (event.shiftKey ? doc.redo : doc.undo),
          Y: !isField && doc.redo,
        }
      : isField || event.altKey
        ? {}
        : {
            F: () => canvas.current?.fit(),
            L: arrange,
            V: validate,
            Delete: removeSelected,
            '?': () => setFinder('keys'),
          };
    const deed = Object.hasOwn(deeds, key) && deeds[key];
    if (!deed) return;
    event.preventDefault();
    event.stopPropagation();
    if (!isLocked) deed();
  }

  const issuesByNode = useMemo(() => {
    const counts = new Map<string, number>();
    for (const { nodeId } of validation.issues) if (nodeId) counts.set(nodeId, (counts.get(nodeId) ?? 0) + 1);
    return counts;
  }, [validation]);
  // a letter typed in the side panel shows there at once, and on the step's card right after
  const drawn = useDeferredValue(graph);
  const activeTraceNodeId = panel === 'runs' ? (shownRun?.current_node_id ?? '') : '';
  const canvasNodes = useMemo(
    () =>
      toCanvasNodes(
        drawn,
        tx,
        { say, lang },
        {
          ...{ runs, issuesByNode, activeTraceNodeId, dir, templates },
          selected: selected.node,
        },
      ),
    [drawn, tx, say, lang, runs, issuesByNode, activeTraceNodeId, dir, templates, selected.node],
  );
  const canvasEdges = useMemo(
    () => toCanvasEdges(drawn, tx, say, selected.edge),
    [drawn, tx, say, selected.edge],
  );

  const isConnection = graph.edges.some(({ id: one }) => one === selected.edge);
  const panels: { id: Panel; label: string }[] = [
    { id: 'edit', label: isConnection ? say('Connection') : say('Step') },
    { id: 'preview', label: say('Preview') },
    { id: 'validate', label: say('Check') },
    ...(embedded ? [] : [{ id: 'launch' as const, label: say('Launch') }]),
    { id: 'runs', label: say('Runs') },
    { id: 'versions', label: say('Versions') },
  ];
  const tool = (label: string, icon: string, press: () => unknown, isOff = false, keys = '') => (
    <IconButton
      data-each-click=""
      icon={icon}
      turns
      label={label}
      data-tip={keys ? `${label} (${withKeysHere(keys)})` : label}
      disabled={isLocked || isOff}
      onClick={press}
    />
  );

  return (
    <RecordAround value={doc.copy.place}>
      <div ref={box} className="journey-editor" data-own-keys="MOD+K" aria-busy={busy} onKeyDown={onKeyDown}>
        <header className="journey-head">
          <BackButton disabled={busy} onClick={leave}>
            {say('All workflows')}
          </BackButton>
          <TextInput
            aria-label={tx('field.name')}
            className="journey-name"
            maxLength={180}
            readOnly={isLocked}
            value={doc.name}
            onChange={doc.rename}
          />
          <ToneBadge tone={statusTone(journey.status)}>{tx(`workflow.status.${journey.status}`)}</ToneBadge>
          {isDirty && <span className="muted">{say('Not saved')}</span>}
          <span className="journey-tools">
            {tool(tx('workflow.shortcut.undo'), 'undo', doc.undo, !doc.canUndo, 'Ctrl+Z')}
            {tool(tx('workflow.shortcut.redo'), 'redo', doc.redo, !doc.canRedo, 'Ctrl+Y')}
            {tool(tx('workflow.shortcut.layout'), 'layers', arrange, false, 'L')}
            {tool(tx('workflow.shortcutsTitle'), 'more', () => setFinder('keys'))}
            <button type="button" disabled={isLocked} onClick={() => setFinder('steps')}>
              <Icon name="plus" /> {tx('workflow.openCommands')}
            </button>
            <span className="ns-row">
              <button type="button" disabled={isLocked || !isDirty} onClick={() => saveNow(say('Saved'))}>
                {say('Save')}
              </button>
              <button
                type="button"
                className="primary"
                disabled={isLocked || ofSender.isLoading || (!isDirty && journey.status !== 'draft')}
                onClick={prepare}
              >
                {say('Approve')}
              </button>
            </span>
          </span>
        </header>
        <EarlierChangesNote copy={{ ...doc.copy, discard }} />
        <div className="journey-body">
          <InspectStep value={doc.select}>
            <GraphCanvas
              ref={canvas}
              label={say('Steps of the workflow')}
              nodes={canvasNodes}
              edges={canvasEdges}
              card={JourneyNodeCard}
              readOnly={isLocked}
              onSelect={doc.select}
              onMoved={(step, point) => {
                const { x, y } = mirrorForCanvas(point, dir);
                doc.changeGraph((now) =>
                  patchNode(now, step, { position: { x: Math.round(x), y: Math.round(y) } }),
                );
              }}
              onConnected={(source, target) => apply(connect(graph, source, target))}
              onMenu={openMenuAt}
            >
              <ZoomBar>
                <span className="journey-hint">{tx('studio.canvasHint')}</span>
              </ZoomBar>
              {!graph.nodes.length && (
                <div
                  className="journey-empty nopan nodrag"
                  onPointerDown={(event) => event.stopPropagation()}
                >
                  <Icon name="play" size={24} />
                  <strong>{tx('workflow.emptyCanvasTitle')}</strong>
                  <p>{tx('workflow.emptyCanvasText')}</p>
                  <span className="ns-row">
                    <button type="button" disabled={isLocked} onClick={createBlank}>
                      {tx('workflow.emptyCanvasBlank')}
                    </button>
                    <button type="button" disabled={isLocked} onClick={() => setFinder('steps')}>
                      {tx('workflow.openCommands')}
                    </button>
                  </span>
                </div>
              )}
            </GraphCanvas>
          </InspectStep>
          <aside className="journey-side">
            <TabList
              label={say('Workflow panels')}
              items={panels}
              current={panel}
              panelId={() => id}
              onChange={showPanel}
            />
            <div
              id={id}
              role="tabpanel"
              className="journey-panel"
              aria-label={panels.find((one) => one.id === panel)?.label}
            >
              {panel === 'edit' && (
                <SelectionPanel
                  key={doc.discards}
                  {...{ api, doc, templates, isLocked, apply }}
                  simple={embedded}
                  workflows={workflows.filter((one) => one.id !== journey.id)}
                  cleanUp={() => {
                    check();
                    arrange();
                  }}
                />
              )}
              {panel === 'preview' && (
                <JourneyPreviewPanel
                  {...{ graph, templates }}
                  previewNodeId={doc.previewed}
                  setPreviewNodeId={doc.preview}
                />
              )}
              {panel === 'validate' && (
                <JourneyValidationPanel
                  validation={validation}
                  isBusy={isLocked}
                  onValidate={validate}
                  onSelect={({ nodeId, edgeId }) => doc.select(nodeId ? { node: nodeId } : { edge: edgeId })}
                />
              )}
              {panel === 'launch' && (
                <JourneyLaunchPanel
                  {...{ api, lists, senders, launchForm }}
                  setLaunchForm={launchCopy.change}
                  onDefaultSender={(app_id) => launchCopy.mergeRecord({ ...newLaunch(), app_id })}
                  launchWorkflow={launch}
                  selectedWorkflow={{ ...journey, graph }}
                  isEdited={isDirty}
                  areTextsShown={!ofSender.isLoading}
                  disabled={isLocked}
                />
              )}
              {panel === 'runs' && (
                <>
                  <JourneyCountersPanel graph={graph} runs={runs} />
                  {runsError !== undefined && <p className="failure">{messageOf(runsError)}</p>}
                  <JourneyTracePanel
                    api={api}
                    runs={runs}
                    run={shownRun}
                    onChoose={setRunId}
                    graph={graph}
                    onChange={readAgain}
                  />
                </>
              )}
              {panel === 'versions' && (
                <JourneyVersionsPanel
                  versions={versionsIn(doc.settings)}
                  publishedAt={asText(doc.settings.published_at)}
                  isBusy={isLocked}
                  saveVersion={() =>
                    saveNow(say('Version saved'), (settings, page) =>
                      withVersion(settings, page.name, page.graph),
                    )
                  }
                  markPublished={() =>
                    saveNow(say('Marked as published'), (settings) => ({
                      ...settings,
                      published_at: new Date().toISOString(),
                    }))
                  }
                  restoreVersion={restore}
                />
              )}
            </div>
          </aside>
        </div>
        {finder === 'steps' && (
          <JourneyCommandPalette
            nodeTypes={JOURNEY_NODE_TYPES}
            onClose={() => setFinder(undefined)}
            onPick={(type) => {
              setFinder(undefined);
              addStep(type);
            }}
          />
        )}
        {finder === 'keys' && <JourneyShortcuts onClose={() => setFinder(undefined)} />}
      </div>
    </RecordAround>
  );
}
