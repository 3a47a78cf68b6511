import { formatCount } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';
import type { NodeStats } from './model/figures.ts';
import { useJourneyWords } from './words.ts';

/** How many contacts have entered, completed and left a step. */
export function StepFigures({ stats }: { stats: NodeStats }) {
  const { lang } = useI18n();
  const tx = useJourneyWords();
  return (
    <dl className="journey-figures">
      {(['entered', 'completed', 'dropoff'] as const).map((figure) => (
        <div key={figure}>
          <dt>{tx(`workflow.${figure}`)}</dt>
          <dd>{formatCount(stats[figure], lang)}</dd>
        </div>
      ))}
    </dl>
  );
}
