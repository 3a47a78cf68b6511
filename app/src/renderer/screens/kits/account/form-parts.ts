import { reportIfCovered } from '../../../controls/late-failures.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { uncoverPressed } from '../../../controls/outcome-bar.ts';
import { errorText, h } from '../../host/index.ts';

/** The line that says how a change in a form or a list went, and that is hidden until `status` fills it. */
export const statusLine = () => h('p.acc-status', { role: 'status', hidden: true });

/** Shows a text or a failure, or hides the line. `failure` is the thrown error, if `value` is a text about it. */
export function status(
  line: HTMLElement,
  value?: unknown,
  kind: '' | 'ok' | 'error' = '',
  failure?: unknown,
) {
  const isFailure = typeof value === 'object' && value !== null;
  const thrown = isFailure ? value : failure;
  const look = isFailure ? 'error' : kind;
  line.className = `acc-status ns-${look || 'muted'}`;
  line.role = look === 'error' ? 'alert' : 'status';
  sayFailed(line, thrown, isFailure ? errorText(value) : String(value || ''));
  line.hidden = !value;
  if (look === 'error') reportIfCovered(line, thrown);
  if (value) uncoverPressed(line);
}
