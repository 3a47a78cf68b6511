import { WhatsAppPreview } from '../../messages/whatsapp-preview.tsx';
import type { MessageTemplate } from '../../messages/templates.ts';
import { useI18n } from '../../runtime/index.ts';
import { useJourneyWords } from '../words.ts';
import { SocialBubble } from '../editor/node-card.tsx';
import { Select } from '../inspector/fields.tsx';
import { nodeSummary } from '../model/figures.ts';
import type { JourneyGraph } from '../model/graph.ts';
import { messagePreviewOf } from '../model/message-preview.ts';

interface Props {
  graph: JourneyGraph;
  previewNodeId: string;
  setPreviewNodeId(id: string): void;
  templates: MessageTemplate[];
}

/** A step's message as contacts see it. */
export function JourneyPreviewPanel({ graph, previewNodeId, setPreviewNodeId, templates }: Props) {
  const speech = useI18n();
  const tx = useJourneyWords();
  const node = graph.nodes.find(({ id }) => id === previewNodeId) ?? graph.nodes[0];
  if (!node) return <p className="journey-social">{tx('workflow.preview.empty')}</p>;
  const message = messagePreviewOf(node, templates);
  const summary = nodeSummary(node, tx, speech);
  return (
    <>
      <Select
        label={tx('workflow.previewNode')}
        value={node.id}
        options={graph.nodes.map(({ id, label }) => [id, label || id] as const)}
        onChange={setPreviewNodeId}
      />
      {node.type === 'social_message' ? (
        <SocialBubble data={node.data} summary={summary} />
      ) : message?.template ? (
        <WhatsAppPreview compact {...message} />
      ) : (
        <p className="journey-social" dir="auto">
          {summary}
        </p>
      )}
    </>
  );
}
