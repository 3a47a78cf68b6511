import { arrow, formatNumber } from '../../../words/figures.ts';
import { h } from '../../host/index.ts';
import type { Finding } from '../routes/index.ts';

/** A found passage with its replacement. If the passage can't be masked, its tick box is disabled. */
export function findingRow(finding: Finding, ticked: Set<string>) {
  const { id, category, snippet, replacement, confidence, occurrences, reason, canApply } = finding;
  const tick = h('input', { type: 'checkbox', checked: ticked.has(id), disabled: !canApply });
  tick.onchange = () => void (tick.checked ? ticked.add(id) : ticked.delete(id));
  const certainty = `${formatNumber(Math.round(confidence * 100))}%`;
  return h(
    'label.brain-choice',
    tick,
    h(
      'span',
      h('span.brain-finding', `${category} · `, h('bdi', snippet)),
      h(
        'span.ns-faint',
        arrow(),
        h('bdi', replacement),
        ` · ${certainty} · ×${occurrences}`,
        reason && [' · ', h('bdi', reason)],
      ),
    ),
  );
}
