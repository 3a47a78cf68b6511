import { UserText } from '../../kit/index.ts';
import type { CallState, LiveCallDetail } from './records.ts';

interface CollectedProps {
  fields: LiveCallDetail['document']['fields'];
  state: CallState;
}

/** Each collected value, with the words in which the caller said it. */
export const CollectedDetails = ({ fields, state: { facts, evidence } }: CollectedProps) => (
  <dl className="lc-facts">
    {Object.entries(facts).map(([key, value]) => (
      <div key={key}>
        <dt>
          <UserText text={fields.find((field) => field.key === key)?.label ?? key} />
        </dt>
        <dd>
          <UserText text={value} />
          {evidence[key] && <q dir="auto">{evidence[key]}</q>}
        </dd>
      </div>
    ))}
  </dl>
);
