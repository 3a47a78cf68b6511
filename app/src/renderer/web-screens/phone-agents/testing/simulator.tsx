import { useEffect, useRef } from 'react';
import { isFocusLost } from '../../../controls/lost-focus.ts';
import { onEnter } from '../../../shared/keys.ts';
import { UserText } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { readFacts } from '../activity/records.ts';
import { errorCode } from '../errors.ts';
import type { SimulatorProps } from '../panel-props.ts';
import { PhoneError } from '../request.ts';
import type { RunMessage } from '../simulation.ts';
import { pendingTurn } from './pending-turn.ts';
import { testingApi } from './requests.ts';

/**
 * The conversation, by id and status, in which a control last received the focus. Kept outside the component, so that
 * opening the panel again doesn't move the focus.
 */
let focusedFor = '';

/** Tests the flow in writing. What the agent saves in a test is marked as such. */
export default function Simulator(props: SimulatorProps) {
  const { doc, dirty, busy, task, run, setRun, onStart } = props;
  const { say } = useI18n();
  const next = useRef<HTMLTextAreaElement & HTMLButtonElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const transcript = run?.transcript ?? [];
  const typed = run?.typed ?? '';
  useEffect(() => void end.current?.scrollIntoView({ block: 'nearest' }), [transcript.length]);

  const place = run ? `${run.id} ${run.state.status}` : '';
  useEffect(() => {
    if (busy || !place || place === focusedFor) return;
    focusedFor = place;
    // the owner may be writing outside of this screen by now, such as in the chat
    const isHere = next.current?.closest('.voice-screen')?.contains(document.activeElement);
    if (isHere || isFocusLost()) next.current?.focus();
  }, [busy, place]);

  function send() {
    const message = typed.trim();
    if (!message || !run) return;
    void task(async () => {
      const pending = pendingTurn(run.id, message);
      const { version, state, speech, receipt } = await testingApi
        .turn(run.id, run.version, pending.requestId, message)
        .catch(async (failure: unknown) => {
          if (errorCode(failure) !== 'version_conflict') throw failure;
          // the previous message did reach the agent, and only the answer was lost
          setRun({ ...run, ...(await testingApi.simulation(run.id)), typed });
          throw new PhoneError('message_overtaken');
        });
      pending.answered();
      const said: RunMessage[] = [
        { role: 'user', content: message },
        { role: 'assistant', content: speech, receipt },
      ];
      setRun({ ...run, version, state, transcript: [...transcript, ...said], typed: '' });
    });
  }

  const isOpen = run?.mode === 'simulation' && run.state.status === 'active';
  const labelOf = (key: string) => doc.fields.find((field) => field.key === key)?.label || key;
  return (
    <div className="voice-simulator">
      <p className="ns-faint">
        {say(
          'The same flow engine as phone calls. Text simulation does not test recognition or audio quality.',
        )}
      </p>
      {run && (
        <>
          <h3>
            {run.state.status === 'completed'
              ? say('Test conversation · Completed')
              : say('Test conversation · In progress')}
          </h3>
          <div className="voice-log" role="log" aria-label={say('Test conversation')} tabIndex={0}>
            {transcript.map(({ role, content, receipt }, at) => (
              <div key={at} className={role === 'user' ? 'voice-said own' : 'voice-said'}>
                <p dir="auto">{content}</p>
                {!!receipt && <small className="muted">{say('Simulation request saved')}</small>}
              </div>
            ))}
            <div ref={end} />
          </div>
          <details>
            <summary>{say('Collected details')}</summary>
            <ul className="voice-points">
              {Object.entries(readFacts(run.state.facts)).map(([key, fact]) => (
                <li key={key}>
                  <UserText text={labelOf(key)} />: <UserText text={fact} />
                </li>
              ))}
            </ul>
          </details>
        </>
      )}
      {isOpen ? (
        <form
          className="voice-write"
          onSubmit={(event) => {
            event.preventDefault();
            send();
          }}
        >
          <textarea
            data-passing=""
            ref={next}
            dir="auto"
            rows={2}
            aria-label={say('Test caller message')}
            placeholder={say('Write as a customer calling the business…')}
            value={typed}
            onChange={({ target }) => run && setRun({ ...run, typed: target.value })}
            onKeyDown={({ nativeEvent }) => onEnter(send)(nativeEvent)}
          />
          <button type="submit" className="primary" disabled={busy || !typed.trim()}>
            {busy ? say('Agent is responding…') : say('Send')}
          </button>
        </form>
      ) : (
        <button
          ref={next}
          type="button"
          className="primary"
          disabled={busy || dirty}
          onClick={() => onStart()}
        >
          {run ? say('New test conversation') : say('Start test')}
        </button>
      )}
    </div>
  );
}
