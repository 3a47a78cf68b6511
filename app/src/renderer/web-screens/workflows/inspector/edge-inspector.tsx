import { Field, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { JOURNEY_NODE_TYPES, type JourneyEdge } from '../model/graph.ts';
import { JourneyConditionEditor } from './condition-editor.tsx';
import { NumberField } from './fields.tsx';

interface Props {
  nodeTypes?: readonly string[];
  /** Titles of the reply buttons that a contact may have pressed before this connection. */
  titles: string[];
  edge: JourneyEdge;
  /** The kind of the step that the connection leaves. */
  sourceType: string;
  patchEdge(patch: Partial<JourneyEdge>, typing?: string): void;
  deleteEdge(): void;
  insertNodeOnEdge(id: string, type: string): void;
}

/** The outcomes of some kinds of steps. The connections that leave such a step can have an outcome as a condition. */
const OUTCOMES: Record<string, readonly string[]> = {
  social_follow: ['following', 'not_following', 'unknown'],
  contact_detail: ['valid', 'invalid'],
};

export function JourneyEdgeInspector(props: Props) {
  const { nodeTypes = JOURNEY_NODE_TYPES, titles, edge, sourceType } = props;
  const { patchEdge, deleteEdge, insertNodeOnEdge } = props;
  const { say } = useI18n();
  const tx = useJourneyWords();
  const { condition } = edge;
  const quick = (key: 'sent' | 'default' | 'button', next: JourneyEdge['condition']) => (
    <button type="button" onClick={() => patchEdge({ label: tx(`workflow.edge.${key}`), condition: next })}>
      {tx(`workflow.edge.${key}`)}
    </button>
  );
  return (
    <div className="journey-form">
      <Field label={tx('workflow.edgeLabel')}>
        <TextInput value={edge.label} onChange={(label) => patchEdge({ label }, 'label')} />
      </Field>
      <div className="ns-row">
        {quick('sent', {})}
        {quick('default', { type: 'default' })}
        {quick('button', { type: 'button', value: condition.value ?? '' })}
      </div>
      {sourceType === 'split' ? (
        <NumberField
          label={say('Branch weight')}
          value={condition.weight ?? 1}
          least={1}
          empty={1}
          onChange={(weight) => patchEdge({ condition: { weight: Math.round(weight) } }, 'weight')}
        />
      ) : (
        <JourneyConditionEditor
          value={condition}
          events={OUTCOMES[sourceType]}
          titles={titles}
          onChange={(next) => patchEdge({ condition: next }, 'condition')}
        />
      )}
      <details className="journey-more">
        <summary>{tx('workflow.insertBetween')}</summary>
        <div className="journey-types">
          {nodeTypes.map((type) => (
            <button key={type} type="button" onClick={() => insertNodeOnEdge(edge.id, type)}>
              {tx(`workflow.node.${type}`)}
            </button>
          ))}
        </div>
      </details>
      <button type="button" className="danger" onClick={deleteEdge}>
        {tx('workflow.deleteEdge')}
      </button>
    </div>
  );
}
