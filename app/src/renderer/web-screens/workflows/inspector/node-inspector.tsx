import { asText } from '../../../screens/host/index.ts';
import { Field, ParsedInput, TextInput } from '../../kit/index.ts';
import type { MessageTemplate } from '../../messages/templates.ts';
import { useJourneyWords } from '../words.ts';
import { changeType } from '../model/edits.ts';
import {
  JOURNEY_NODE_TYPES,
  nodeDisplayLabel,
  normalizeNodeType,
  type Data,
  type JourneyNode,
} from '../model/graph.ts';
import type { JourneyApi } from '../requests.ts';
import { JourneyActionFields } from './action-fields.tsx';
import AdvancedStepFields from './advanced-fields.tsx';
import { NumberField, Select } from './fields.tsx';
import { SocialNodeFields } from './social-fields.tsx';
import { MessageFields, TemplateFields } from './template-fields.tsx';

interface Props {
  api: JourneyApi;
  nodeTypes?: readonly string[];
  node: JourneyNode;
  simple?: boolean;
  templates: MessageTemplate[];
  workflows: { id: string; name: string; status: string }[];
  /** `typing` names the field if the change comes from typing. */
  patchNode(patch: Partial<JourneyNode>, typing?: string): void;
  patchNodeData(patch: Data, how?: { isDefault: boolean }): void;
  deleteNode(): void;
}

export function JourneyNodeInspector(props: Props) {
  const { api, nodeTypes = JOURNEY_NODE_TYPES, node, simple = false, templates, workflows } = props;
  const { patchNode, patchNodeData, deleteNode } = props;
  const tx = useJourneyWords();
  const type = normalizeNodeType(node.type);
  const { data } = node;
  return (
    <div className="journey-form">
      <Select
        label={tx('workflow.nodeType')}
        value={type}
        options={['start', ...nodeTypes].map((one) => [one, tx(`workflow.type.${one}`)] as const)}
        onChange={(next) => patchNode(changeType(node, next, tx))}
      />
      <Field label={tx('field.name')}>
        {/* an emptied name becomes the default name, but not while the owner is typing */}
        <ParsedInput
          value={nodeDisplayLabel(node, tx)}
          parse={(text) => text}
          format={(label) => label}
          onChange={(label) => patchNode({ label }, 'label')}
        />
      </Field>
      {type === 'whatsapp_template' && (
        <TemplateFields data={data} patch={patchNodeData} templates={templates} simple={simple} />
      )}
      {type === 'whatsapp_message' && <MessageFields data={data} patch={patchNodeData} />}
      <SocialNodeFields node={node} onChange={patchNodeData} />
      <AdvancedStepFields api={api} node={node} onChange={patchNodeData} />
      <JourneyActionFields api={api} node={node} onChange={patchNodeData} workflows={workflows} />
      {type === 'delay' && (
        <div className="web-grid">
          <NumberField
            label={tx('workflow.delayAmount')}
            value={data.amount ?? 5}
            least={1}
            empty={1}
            onChange={(amount) => patchNodeData({ amount })}
          />
          <Select
            label={tx('workflow.delayUnit')}
            value={asText(data.unit) || 'minutes'}
            options={['minutes', 'hours', 'days'].map((unit) => [unit, tx(`workflow.unit.${unit}`)] as const)}
            onChange={(unit) => patchNodeData({ unit })}
          />
        </div>
      )}
      {type === 'tag' && (
        <Field label={tx('workflow.tagName')}>
          <TextInput value={asText(data.tag)} onChange={(tag) => patchNodeData({ tag })} />
        </Field>
      )}
      <button type="button" className="danger" onClick={deleteNode}>
        {tx('workflow.deleteNode')}
      </button>
    </div>
  );
}
