import { useMemo } from 'react';
import { formatCount } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { changeWords, flowChanges } from './flow-changes.ts';

/** The differences between two flows, each folded. */
export function FlowChangeList({ before, after }: { before?: VoiceFlowDocument; after: VoiceFlowDocument }) {
  const { say, lang } = useI18n();
  const changes = useMemo(() => flowChanges(before, after), [before, after]);
  const words = useMemo(() => changeWords(before, after, say), [before, after, say]);
  return (
    <div className="voice-changes">
      <p className="muted">
        {changes.length === 1
          ? say('1 change to review')
          : changes.length
            ? say('{0} changes to review', [formatCount(changes.length, lang)])
            : say('No changes from this revision')}
      </p>
      {changes.map(({ path, before: old, after: now }) => (
        <details key={path.join('\n')}>
          <summary dir="auto">{words.pathOf(path)}</summary>
          <dl>
            <div>
              <dt>{say('Before')}</dt>
              <dd dir="auto">{words.valueOf(old, path.at(-1))}</dd>
            </div>
            <div>
              <dt>{say('After')}</dt>
              <dd dir="auto">{words.valueOf(now, path.at(-1))}</dd>
            </div>
          </dl>
        </details>
      ))}
    </div>
  );
}
