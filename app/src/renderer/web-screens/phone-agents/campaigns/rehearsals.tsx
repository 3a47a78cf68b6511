import { formatPlatformTime } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { labelOf, type Say } from './labels.ts';
import type { RehearsalCall } from './records.ts';

const FINAL = ['completed', 'no_answer', 'busy', 'failed', 'canceled', 'machine'];

export const isFinalStatus = (status: string) => FINAL.includes(status);

const statusText = (status: string, say: Say) =>
  labelOf(
    {
      created: () => say('Preparing'),
      dialing: () => say('Dialing'),
      ringing: () => say('Ringing'),
      in_progress: () => say('In a call'),
      completed: () => say('Ended'),
      no_answer: () => say('No answer'),
      busy: () => say('Busy'),
      failed: () => say('Call failed'),
      canceled: () => say('Canceled'),
      machine: () => say('Voicemail'),
    },
    status,
    say,
  );

function voiceMovedExplanation({ why, to }: NonNullable<RehearsalCall['voice_moved']>, say: Say): string {
  const refused = say('its key was refused');
  const reasons: Record<string, string> = {
    http_402: say('it is out of credit'),
    http_401: refused,
    http_403: refused,
    no_key: say('it has no active key'),
  };
  return say(
    'The chosen voice did not speak on this call because {0}. The next voice in line took over: {1}. Calls return to it on their own once it works again.',
    [reasons[why] ?? say('it did not answer'), to],
  );
}

/** The campaign's test calls to the owner. All but the first are folded. */
export function RehearsalCallsPanel({ calls }: { calls: RehearsalCall[] }) {
  const { say, lang } = useI18n();
  if (!calls.length) return null;
  return (
    <section className="vc-part" aria-label={say('Rehearsal calls')}>
      <h3>{say('Rehearsal calls')}</h3>
      {calls.map(({ call_id, created_at, status, duration_seconds, voice_moved, transcript }, at) => (
        <details key={call_id} className="vc-rehearsal" open={at === 0 || undefined}>
          <summary>
            {formatPlatformTime(created_at, lang)} · {statusText(status, say)}
            {duration_seconds > 0 && ` · ${say('{0} seconds', [duration_seconds])}`}
          </summary>
          {voice_moved && <p className="voice-warning">{voiceMovedExplanation(voice_moved, say)}</p>}
          {transcript.length ? (
            <ol>
              {transcript.map(({ role, text }, turn) => (
                <li key={turn}>
                  <strong>{role === 'agent' ? say('Agent:') : say('Me:')}</strong>{' '}
                  <bdi dir="auto">{text}</bdi>
                </li>
              ))}
            </ol>
          ) : (
            <p className="muted">{say('The transcript appears here after you answer.')}</p>
          )}
        </details>
      ))}
    </section>
  );
}
