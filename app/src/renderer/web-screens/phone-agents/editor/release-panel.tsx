import { formatPlatformTime, ToneBadge } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceAgentProfile, VoiceFlowDocument } from '../records.ts';
import { FlowChangeList } from './flow-change-list.tsx';
import type { RevisionRow, VoiceFlowRevision } from './routes.ts';

interface Props {
  /** The published revisions, newest first. */
  revisions: RevisionRow[];
  selected: VoiceFlowRevision | undefined;
  profile: VoiceAgentProfile;
  doc: VoiceFlowDocument;
  dirty: boolean;
  onChoose(revisionId: string): void;
  onRestore(revision: VoiceFlowRevision): void;
  onPublish(): void;
}

/** What callers hear, what publishing would change, and the button that publishes. */
export function ReleasePanel(props: Props) {
  const { revisions, selected, profile, doc, dirty, onChoose, onRestore, onPublish } = props;
  const { say, lang } = useI18n();
  return (
    <div className="voice-release">
      <header>
        <p className="ns-faint">{say('CHANGE CONTROL')}</p>
        <h3>{say('Publish with confidence.')}</h3>
        <p className="muted">
          {say('Review what changed. Active calls keep the revision they started with.')}
        </p>
      </header>
      <section>
        <h4>{say('Published revisions')}</h4>
        {!revisions.length && <p className="muted">{say('This will be your first release.')}</p>}
        {revisions.map(({ id, created_at }, at) => (
          <button
            key={id}
            type="button"
            className="voice-revision"
            aria-pressed={id === selected?.id}
            onClick={() => onChoose(id)}
          >
            <strong>{say('Revision {0}', [revisions.length - at])}</strong>
            <span className="muted">{formatPlatformTime(created_at, lang)}</span>
            {id === profile.published_id && <ToneBadge tone="green">{say('Live')}</ToneBadge>}
          </button>
        ))}
      </section>
      <section className="voice-release-detail">
        <h4>{say('Draft compared with selected revision')}</h4>
        <FlowChangeList before={selected?.document} after={doc} />
        <div className="ns-row">
          {selected && (
            <button type="button" disabled={dirty} onClick={() => onRestore(selected)}>
              {say('Restore revision to draft')}
            </button>
          )}
          <button type="button" className="primary" disabled={dirty || !profile.enabled} onClick={onPublish}>
            {say('Publish draft for new calls')}
          </button>
        </div>
        <p className="ns-faint">
          {dirty
            ? say('Save your edits before publishing or restoring.')
            : say('Restore changes only the draft. Publish separately to activate it.')}
        </p>
      </section>
    </div>
  );
}
