import type { ReactNode, RefObject } from 'react';
import { formatCount, Icon, IconButton, TabList } from '../../kit/index.ts';
import type { GraphView } from '../../kit/graph/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowStep } from '../records.ts';
import { arrangeFlow } from './arrange-flow.ts';
import { FlowCanvas } from './flow-canvas.tsx';
import { newStep } from './step-edits.ts';
import type { useAgentDraft } from './use-agent-draft.ts';

export interface Side {
  mode: 'author' | 'step' | 'test';
  isOpen: boolean;
}

interface Props {
  agent: ReturnType<typeof useAgentDraft>;
  canvas: RefObject<GraphView | null>;
  busy: boolean;
  /** Whether the side panel has room beside the canvas. If not, it lies over the canvas. */
  isWide: boolean;
  selected: string;
  /** The step that the simulated conversation has reached. */
  active: string | undefined;
  onSelect(step: string): void;
  onAdded(step: VoiceFlowStep): void;
  onTopicSelect(): void;
  onValidate(): void;
  side: Side;
  onSide(side: Side): void;
  /** The content of the side panel. */
  children: ReactNode;
}

/** The steps on their canvas, the tools above them, and a panel beside them. */
export function FlowBench(props: Props) {
  const { agent, canvas, busy, isWide, selected, active, side, onSide, children } = props;
  const { doc, setDoc, undo, redo, canUndo, canRedo } = agent;
  const { say, lang } = useI18n();
  const steps = formatCount(doc.nodes.length, lang);
  const topics = formatCount(doc.topics.length, lang);

  function arrange() {
    setDoc(arrangeFlow);
    requestAnimationFrame(() => canvas.current?.fit());
  }
  function addStep() {
    const step = newStep(doc, say('New step'));
    setDoc({ ...doc, nodes: [...doc.nodes, step] });
    props.onAdded(step);
  }
  return (
    <div className={`voice-bench ${side.isOpen ? 'has-side' : ''} ${isWide ? '' : 'is-narrow'}`}>
      <div className="voice-bench-tools">
        <span className="muted">
          {doc.topics.length === 1
            ? say('{0} steps · 1 global topic', [steps])
            : say('{0} steps · {1} global topics', [steps, topics])}
        </span>
        <IconButton
          icon="undo"
          turns
          label={say('Undo')}
          data-tip={say('Undo · Ctrl Z')}
          data-each-click=""
          disabled={!canUndo}
          onClick={undo}
        />
        <IconButton
          icon="redo"
          turns
          label={say('Redo')}
          data-tip={say('Redo · Ctrl Shift Z')}
          data-each-click=""
          disabled={!canRedo}
          onClick={redo}
        />
        <button type="button" className="ghost" onClick={arrange}>
          {say('Arrange flow')}
        </button>
        <button type="button" className="ghost" onClick={props.onValidate}>
          {say('Validate flow')}
        </button>
        <button type="button" onClick={addStep}>
          <Icon name="plus" /> {say('Step')}
        </button>
        {!side.isOpen && (
          <button type="button" onClick={() => onSide({ ...side, isOpen: true })}>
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
        onSelect={props.onSelect}
        onChange={setDoc}
        onTopicSelect={props.onTopicSelect}
      />
      {side.isOpen && (
        <aside className="voice-side" aria-label={say('Editor')}>
          <div className="voice-side-head">
            <TabList<Side['mode']>
              label={say('Editor')}
              items={[
                { id: 'author', label: say('Build by chat') },
                { id: 'step', label: say('Edit step') },
                { id: 'test', label: say('Simulator') },
              ]}
              current={side.mode}
              onChange={(mode) => onSide({ ...side, mode })}
            />
            <IconButton
              small
              icon="close"
              label={say('Close panel')}
              onClick={() => onSide({ ...side, isOpen: false })}
            />
          </div>
          <div className="voice-side-body">{children}</div>
        </aside>
      )}
    </div>
  );
}
