import { StatTile, ToneBadge } from '../../kit/index.ts';
import { useJourneyWords } from '../words.ts';
import type { JourneyIssue } from '../model/checks.ts';

export interface Validation {
  /** Whether the platform has checked the journey, too. */
  ran: boolean;
  issues: JourneyIssue[];
}

const MOST_SHOWN = 8;

interface Props {
  validation: Validation;
  isBusy: boolean;
  onValidate(): void;
  /** Shows the step or connection that has the problem. */
  onSelect(issue: JourneyIssue): void;
}

export function JourneyValidationPanel({ validation: { ran, issues }, isBusy, onValidate, onSelect }: Props) {
  const tx = useJourneyWords();
  const count = (severity: JourneyIssue['severity']) =>
    issues.filter((one) => one.severity === severity).length;
  return (
    <>
      <div className="journey-tiles">
        <StatTile label={tx('workflow.errors')} value={count('error')} />
        <StatTile label={tx('workflow.warnings')} value={count('warning')} />
      </div>
      <button type="button" disabled={isBusy} onClick={onValidate}>
        {tx('workflow.validate')}
      </button>
      {ran && !issues.length && <p role="status">{tx('workflow.noIssues')}</p>}
      <ul className="journey-issues">
        {issues.slice(0, MOST_SHOWN).map((issue, at) => (
          <li key={at}>
            <ToneBadge tone={issue.severity === 'error' ? 'red' : 'amber'}>
              {tx(`workflow.${issue.severity}`)}
            </ToneBadge>
            {issue.nodeId || issue.edgeId ? (
              <button
                type="button"
                className="web-link"
                dir="auto"
                data-row-name=""
                onClick={() => onSelect(issue)}
              >
                {issue.message}
              </button>
            ) : (
              <span dir="auto">{issue.message}</span>
            )}
          </li>
        ))}
      </ul>
    </>
  );
}
