import { Icon, UserText } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { changeWords } from './flow-changes.ts';
import type { FlowValidationReport } from './routes.ts';

/** Texts for the faults that the platform finds in a flow, by code. */
const FLOW_ISSUE_TEXTS = (say: Speech['say']): Record<string, string> => ({
  action_not_granted: say('This action is not enabled in agent capabilities'),
  missing_exit: say('Connect this step to the next'),
  unreachable_node: say('This step cannot be reached'),
  every_node_needs_path_to_end: say('There is no path to end the call'),
  action_requires_confirmation_node: say('Add confirmation before this action'),
  confirmation_must_cover_action_fields: say('Confirmation must cover the action’s details'),
  action_needs_handler_receipt_speech_and_one_exit: say('Choose an action, success message and one exit'),
  unknown_required_field: say('A required field does not exist'),
  unknown_exit: say('Connection targets a missing step'),
  duplicate_exit: say('Duplicate connection'),
  end_has_exits: say('End steps cannot have outgoing connections'),
  start_must_be_conversation: say('Start with a conversation step'),
  choice_needs_options: say('Add options to the choice field'),
  duplicate_identifier: say('Duplicate identifiers in this flow'),
  duplicate_topic: say('Duplicate topic'),
});

function issueText(code: string, say: Speech['say']): string {
  const texts = FLOW_ISSUE_TEXTS(say);
  return Object.hasOwn(texts, code) ? texts[code]! : say('Check the indicated field');
}

interface Props {
  report: FlowValidationReport | undefined;
  doc: VoiceFlowDocument;
  /** Called with the step that has the issue, or with an empty text if the issue is in the settings. */
  onSelect(stepId: string): void;
}

/** The result of the platform's check of the flow, with a button for each issue. */
export function FlowDiagnostics({ report, doc, onSelect }: Props) {
  const { say } = useI18n();
  if (!report) return null;
  const { pathOf } = changeWords(undefined, doc, say);
  return (
    <section className={`voice-report ${report.valid ? 'is-valid' : ''}`} role="status">
      <strong>
        <Icon name={report.valid ? 'check' : 'warning'} />
        {report.valid ? say('Flow structure is valid') : say('Before continuing')}
      </strong>
      {report.issues.map(({ code, node, path }, at) => (
        <button key={at} type="button" className="ghost" onClick={() => onSelect(node)}>
          <UserText text={doc.nodes.find(({ id }) => id === node)?.title ?? say('Settings')} />
          <span className="muted">{[issueText(code, say), pathOf(path)].filter(Boolean).join(' · ')}</span>
        </button>
      ))}
      {report.valid && (
        <p className="muted">
          {say('This validates configuration. Test the conversation in the simulator too.')}
        </p>
      )}
    </section>
  );
}
