import './flow-canvas.css';
import {
  createContext,
  useContext,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  type Ref,
} from 'react';
import {
  GraphCanvas,
  GraphCard,
  useGraphView,
  ZoomBar,
  type GraphSelection,
  type GraphView,
} from '../../kit/graph/index.ts';
import { UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { changeStep, connectSteps } from './step-edits.ts';
import { isTopic, toCanvasEdges, toCanvasNodes, type StepCardData } from './to-canvas.ts';

interface FlowCanvasProps {
  document: VoiceFlowDocument;
  /** Steps can be looked at and pressed, but not changed. */
  disabled?: boolean;
  selected: string;
  /** The step that a conversation has reached. */
  active?: string;
  /** Keeps the active step in the middle of the view. */
  followActive?: boolean;
  onSelect(stepId: string): void;
  onChange?(document: VoiceFlowDocument): void;
  onTopicSelect?(): void;
  ref?: Ref<GraphView>;
}

const Opens = createContext<(id: string) => void>(() => {});

/** The steps of a call, their connections, and the questions that are answered at any step. */
export function FlowCanvas(props: FlowCanvasProps) {
  const { document, disabled = false, selected, active, followActive = false } = props;
  const { say } = useI18n();
  const box = useRef<HTMLDivElement>(null);
  // deferred, so that redrawing the canvas doesn't slow down typing beside it
  const drawn = useDeferredValue(document);
  const nodes = useMemo(() => toCanvasNodes(drawn, selected, active, say), [drawn, selected, active, say]);
  const edges = useMemo(() => toCanvasEdges(drawn, active, say), [drawn, active, say]);

  const open = (id: string) => (isTopic(id) ? props.onTopicSelect?.() : props.onSelect(id));
  const latestOpen = useRef(open);
  useEffect(() => void (latestOpen.current = open));
  const openLatest = useMemo(() => (id: string) => latestOpen.current(id), []);

  /** A pressed connection opens the step where it begins, since its condition is edited there. */
  function select({ node, edge }: GraphSelection) {
    const id = node ?? edges.find((one) => one.id === edge)?.source;
    if (id) open(id);
  }
  return (
    <div className="voice-canvas" ref={box} dir="ltr">
      <Opens value={openLatest}>
        <GraphCanvas
          ref={props.ref}
          label={say('Steps of the conversation')}
          nodes={nodes}
          edges={edges}
          card={StepNode}
          readOnly={disabled}
          zoom={ZOOM}
          onSelect={select}
          onMoved={(id, { x, y }) => props.onChange?.(changeStep(document, id, { x, y }))}
          onConnected={(source, target) =>
            props.onChange?.(connectSteps(document, source, target, say('When the step is complete')))
          }
        >
          <ZoomBar>
            <span className="voice-canvas-hint">
              {disabled
                ? say('The flow revision saved with this call')
                : say('Connect the dots to link steps. Select a step to edit.')}
            </span>
          </ZoomBar>
          <FollowActive document={document} active={followActive ? active : undefined} box={box} />
        </GraphCanvas>
      </Opens>
    </div>
  );
}

/** About the middle of a step's card. */
export const middleOf = ({ x, y }: { x: number; y: number }) => ({ x: x + 110, y: y + 65 });

const ZOOM: [number, number] = [0.3, 1.5];

interface FollowProps {
  document: VoiceFlowDocument;
  active: string | undefined;
  box: { current: HTMLElement | null };
}

/** Moves the view to the active step. If none is active, a new size of the canvas shows the whole flow again. */
function FollowActive({ document, active, box }: FollowProps) {
  const view = useGraphView();
  const follow = useEffectEvent(() => {
    const step = document.nodes.find(({ id }) => id === active);
    if (step) view.centerOn(middleOf(step), { zoom: 0.9, ms: 450 });
    return !!step;
  });

  useEffect(() => {
    const frame = requestAnimationFrame(() => void follow());
    return () => cancelAnimationFrame(frame);
  }, [active]);

  const things = document.nodes.length + document.topics.length;
  useEffect(() => {
    let frame = 0;
    let size = '';
    const watch = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      const now = `${width} ${height}`;
      // the observer's first call only tells the current size
      const hasChanged = size && now !== size;
      size = now;
      if (!hasChanged || !width) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => void (follow() || view.fit(0.15)));
    });
    if (box.current) watch.observe(box.current);
    return () => {
      cancelAnimationFrame(frame);
      watch.disconnect();
    };
  }, [view, box, things]);
  return null;
}

function StepNode({ id, data, isSelected }: { id: string; data: StepCardData; isSelected: boolean }) {
  const open = useContext(Opens);
  const { kind, kindLabel, title, details, isActive } = data;
  return (
    <GraphCard
      id={id}
      name={title || kindLabel}
      isReadWhole
      isSelected={isSelected}
      flow="down"
      hasEntry={kind !== 'global'}
      hasExit={kind !== 'end'}
      onOpen={() => open(id)}
      className={`voice-step is-${kind} ${isActive ? 'is-active' : ''}`}
    >
      <span className="voice-step-kind">{kindLabel}</span>
      <strong>
        <UserText text={title} />
      </strong>
      {details && (
        <span className="muted">
          <UserText text={details} />
        </span>
      )}
    </GraphCard>
  );
}
