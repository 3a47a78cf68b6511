import './graph.css';
import {
  Background,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  type NodeChangeset,
  type NodeProps,
} from '@xyflow/react';
import {
  memo,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type ComponentType,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react';
import { useI18n } from '../../runtime/index.ts';
import {
  drawnEdge,
  drawnNode,
  keepSame,
  type DrawnNode,
  type GraphEdge,
  type GraphNode,
  type GraphPoint,
} from './elements.ts';
import { useGraphView, type GraphView } from './view.ts';

/** The pressed node or edge; neither for the empty canvas. */
export interface GraphSelection {
  node?: string;
  edge?: string;
}

interface GraphCanvasProps<Data extends object> {
  label: string;
  nodes: GraphNode<Data>[];
  edges: GraphEdge[];
  /** Draws a node in a `GraphCard`. Always pass the same component, or all nodes are built anew. */
  card: ComponentType<{ id: string; data: Data; isSelected: boolean }>;
  /** Nodes can be looked at and pressed, but not moved or connected. */
  readOnly?: boolean;
  onSelect?(what: GraphSelection): void;
  /** Called when a node was moved, by mouse or keyboard. */
  onMoved?(id: string, position: GraphPoint): void;
  onConnected?(source: string, target: string): void;
  /** Called on a right click, or on the menu key. */
  onMenu?(what: GraphSelection, inWindow: GraphPoint): void;
  zoom?: [least: number, most: number];
  ref?: Ref<GraphView>;
  /** Drawn over the canvas, such as a `ZoomBar`. */
  children?: ReactNode;
}

/** How far an arrow key moves a node; with Shift four times as far. */
const STEP = 10;
const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const isPress = ({ key }: KeyboardEvent) => key === 'Enter' || key === ' ';

/**
 * Draws steps and their connections, and reports what the owner does; only the position of a node being moved changes
 * by itself. Import it only from a panel that is loaded late: the library behind it is large.
 */
export const GraphCanvas = <Data extends object>(props: GraphCanvasProps<Data>) => (
  <ReactFlowProvider>
    <Canvas {...props} />
  </ReactFlowProvider>
);

function Canvas<Data extends object>({
  label,
  nodes,
  edges,
  card: Card,
  readOnly = false,
  onSelect,
  onMoved,
  onConnected,
  onMenu,
  zoom = [0.2, 2],
  ref,
  children,
}: GraphCanvasProps<Data>) {
  const { say } = useI18n();
  const view = useGraphView();
  const flow = useReactFlow<DrawnNode<Data>>();
  useImperativeHandle(ref, () => view, [view]);

  // `held` differs from the given nodes only while one is being moved
  const [given, setGiven] = useState<GraphNode<Data>[]>([]);
  const [held, setHeld] = useState<DrawnNode<Data>[]>([]);
  if (given !== nodes) {
    setGiven(nodes);
    setHeld(keepSame(held, nodes.map(drawnNode)));
  }
  const drawnBefore = useRef<ReturnType<typeof drawnEdge>[]>([]);
  const drawnEdges = useMemo(
    () => (drawnBefore.current = keepSame(drawnBefore.current, edges.map(drawnEdge))),
    [edges],
  );
  const nodeTypes = useMemo(
    () => ({
      card: memo(({ id, data, selected }: NodeProps<DrawnNode<Data>>) => (
        <Card id={id} data={data} isSelected={selected} />
      )),
    }),
    [Card],
  );

  function follow(changes: NodeChangeset<DrawnNode<Data>>) {
    for (const change of [...changes])
      if (change.type === 'select' || change.type === 'remove') changes.remove(change);
    if (!changes.isEmpty()) setHeld((before) => changes.applyTo(before));
  }
  function drop(id: string) {
    const [now, before] = [flow.getNode(id)?.position, nodes.find((one) => one.id === id)?.position];
    if (now && (now.x !== before?.x || now.y !== before.y)) onMoved?.(id, { x: now.x, y: now.y });
  }

  // a deleted step loses the focus, so the canvas takes the focus: otherwise the keys for "undo" wouldn't work
  const box = useRef<HTMLDivElement>(null);
  const count = nodes.length + edges.length;
  const countBefore = useRef(count);
  useEffect(() => {
    if (count < countBefore.current && document.activeElement === document.body)
      box.current?.focus({ preventScroll: true });
    countBefore.current = count;
  }, [count]);

  const [from, setFrom] = useState<{ id: string; isSource: boolean }>();
  const movedByKey = useRef('');
  const dropMoved = () => {
    if (movedByKey.current) drop(movedByKey.current);
    movedByKey.current = '';
  };

  /** Runs in the capture phase, because the same key would otherwise open the card. */
  function connectByKey(event: KeyboardEvent) {
    const target = event.target as HTMLElement;
    if (event.key === 'Escape' && from) {
      event.stopPropagation();
      return setFrom(undefined);
    }
    const id = idOf(target, 'node');
    const handle = target.closest('.react-flow__handle.connectable');
    if (readOnly || !isPress(event) || !id || !(handle || (from && target.matches('.graph-card')))) return;
    event.preventDefault();
    event.stopPropagation();
    if (!from) return setFrom({ id, isSource: !!handle?.classList.contains('source') });
    setFrom(undefined);
    if (id !== from.id)
      onConnected?.(...(from.isSource ? ([from.id, id] as const) : ([id, from.id] as const)));
  }

  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement;
    const edge = idOf(target, 'edge');
    if (edge && isPress(event)) {
      event.preventDefault();
      return onSelect?.({ edge });
    }
    const node = target.matches('.graph-card') ? idOf(target, 'node') : '';
    const way = ARROWS[event.key];
    if (!node || !way || readOnly || event.ctrlKey || event.altKey || event.metaKey) return;
    event.preventDefault();
    const step = event.shiftKey ? STEP * 4 : STEP;
    const moved = held.find(({ id, draggable }) => id === node && draggable !== false);
    if (!moved) return;
    movedByKey.current = node;
    const position = { x: moved.position.x + way[0] * step, y: moved.position.y + way[1] * step };
    setHeld(held.map((one) => (one === moved ? { ...moved, position } : one)));
  }

  /** Brings a node that was focused by keyboard into view. */
  function onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    const node = flow.getInternalNode(idOf(target, 'node'));
    if (!node || !target.matches(':focus-visible')) return;
    const [box, seen] = [target.getBoundingClientRect(), uncovered(currentTarget)];
    const isSeen =
      box.left >= seen.left && box.right <= seen.right && box.top >= seen.top && box.bottom <= seen.bottom;
    const { x, y } = node.position;
    const { left, width } = currentTarget.getBoundingClientRect();
    const aside = (left + width / 2 - (seen.left + seen.right) / 2) / flow.getZoom();
    if (!isSeen)
      view.centerOn({
        x: x + (node.measured.width ?? 0) / 2 + aside,
        y: y + (node.measured.height ?? 0) / 2,
      });
  }

  const menuOn = (what: GraphSelection) => (event: { preventDefault(): void } & Partial<MouseEvent>) => {
    event.preventDefault();
    onMenu?.(what, { x: event.clientX ?? 0, y: event.clientY ?? 0 });
  };
  const fromName =
    from &&
    document.querySelector<HTMLElement>(`[data-id="${CSS.escape(from.id)}"] .graph-card`)?.dataset.name;

  return (
    <div
      ref={box}
      className="graph"
      tabIndex={-1} // a click on the canvas focuses it, so that its keys work
      role="group"
      aria-label={label}
      onKeyDownCapture={connectByKey}
      onKeyDown={onKeyDown}
      onKeyUp={dropMoved}
      onFocus={onFocus}
      onBlur={dropMoved}
    >
      <ReactFlow
        nodes={held}
        edges={drawnEdges}
        nodeTypes={nodeTypes}
        onNodesChange={follow}
        onNodeDragStop={(_event, node) => drop(node.id)}
        onNodeClick={(_event, { id }) => onSelect?.({ node: id })}
        onEdgeClick={(_event, { id }) => onSelect?.({ edge: id })}
        onPaneClick={() => onSelect?.({})}
        onConnect={({ source, target }) => source !== target && onConnected?.(source, target)}
        onNodeContextMenu={onMenu && ((event, { id }) => menuOn({ node: id })(event.nativeEvent))}
        onEdgeContextMenu={onMenu && ((event, { id }) => menuOn({ edge: id })(event.nativeEvent))}
        onPaneContextMenu={
          onMenu && ((event) => menuOn({})('nativeEvent' in event ? event.nativeEvent : event))
        }
        nodesDraggable={!readOnly}
        nodesConnectable={!readOnly}
        nodesFocusable={false}
        edgesFocusable={!readOnly}
        edgesReconnectable={false}
        elevateNodesOnSelect={false}
        disableKeyboardA11y
        // otherwise the library listens on the whole page, and Backspace on any button would delete a step
        deleteKeyCode={null}
        selectionKeyCode={null}
        multiSelectionKeyCode={null}
        panActivationKeyCode={null}
        zoomActivationKeyCode={null}
        zoomOnDoubleClick={false}
        nodeDragThreshold={2}
        minZoom={zoom[0]}
        maxZoom={zoom[1]}
        fitView
        fitViewOptions={{ padding: '8%', maxZoom: 1 }}
        proOptions={{ hideAttribution: true }}
        ariaLabelConfig={{
          'node.a11yDescription.keyboardDisabled': say(
            'Press Enter to open it, and the arrow keys to move it.',
          ),
          'edge.a11yDescription.default': say('Press Enter to open it.'),
        }}
      >
        <Background gap={22} size={1} color="var(--edge)" />
        {children}
      </ReactFlow>
      <p className="graph-hint" role="status">
        {from && say('Connecting “{0}”. Press Enter on another step, or Esc to cancel.', [fromName])}
      </p>
    </div>
  );
}

/** The part of a canvas that no side panel covers. */
function uncovered(canvas: HTMLElement) {
  const { left, right, top, bottom } = canvas.getBoundingClientRect();
  function panelAt(x: number) {
    let node = document.elementFromPoint(x, (top + bottom) / 2);
    if (!node || node.contains(canvas) || canvas.contains(node)) return undefined;
    while (node.parentElement && !node.parentElement.contains(canvas)) node = node.parentElement;
    return node.getBoundingClientRect();
  }
  return { left: panelAt(left + 2)?.right ?? left, right: panelAt(right - 2)?.left ?? right, top, bottom };
}

const idOf = (target: HTMLElement, kind: 'node' | 'edge') =>
  target.closest(`.react-flow__${kind}`)?.getAttribute('data-id') ?? '';
