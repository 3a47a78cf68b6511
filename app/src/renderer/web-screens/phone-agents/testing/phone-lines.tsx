import { useState } from 'react';
import { Field, Icon, Ltr, Options } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { PhoneLinesProps } from '../panel-props.ts';
import type { PhoneOptions } from './phone-options.ts';
import { testingApi, type PhoneLine } from './requests.ts';

/** The agent on the phone: test calls to the owner, and the line on which customers reach it. */
export default function PhoneLinesPanel(props: PhoneLinesProps) {
  const { profile, dirty, enabled, busy, task, onTestCall, onGetNumber } = props;
  const { say } = useI18n();
  const [options, setOptions] = useState<PhoneOptions>();
  const [lines, setLines] = useState<PhoneLine[]>([]);
  const [number, setNumber] = useState('');

  const load = () =>
    task(async () => {
      const [known, connected] = await Promise.all([testingApi.phoneOptions(), testingApi.lines(profile)]);
      setOptions(known);
      setLines(connected);
      setNumber(known.numbers[0] ?? '');
    });
  const connect = () =>
    task(async () => {
      await testingApi.connectLine(profile, number);
      setLines(await testingApi.lines(profile));
      return say('Incoming routing connected. Make a test call to verify the audible experience.');
    });
  const mayConnect = !dirty && !!profile.published_id && !!number && enabled && !!options?.enabled;

  return (
    <div className="voice-page voice-phone">
      <section className="ns-stack">
        <h2>{say('Hear the flow on the phone')}</h2>
        <p className="muted">
          {say(
            'Test the published revision on your verified phone only, using the existing audio and phone billing infrastructure.',
          )}
        </p>
        <div className="ns-row">
          <button type="button" disabled={busy} onClick={onTestCall}>
            <Icon name="phone" />
            {say('Call me for a test')}
          </button>
          <button type="button" disabled={busy} onClick={() => void load()}>
            {say('Load phone lines')}
          </button>
        </div>
      </section>
      {options && (
        <section className="ns-stack">
          <p>
            {say('The call will go to:')}{' '}
            {options.owner_phone ? <Ltr text={options.owner_phone} /> : say('No verified number')}
          </p>
          {options.numbers.length ? (
            <Field label={say('Outgoing line')}>
              <select className="web-ltr" value={number} onChange={({ target }) => setNumber(target.value)}>
                <Options of={options.numbers.map((one) => [one, one])} />
              </select>
            </Field>
          ) : (
            <p>{say('Your business has no phone number to connect to this agent yet.')}</p>
          )}
          <button type="button" onClick={onGetNumber}>
            {options.numbers.length ? say('Get another number') : say('Get a phone number for your business')}
          </button>
        </section>
      )}
      <section className="ns-stack">
        <h2>{say('Incoming customer line')}</h2>
        <p className="muted">
          {say(
            'Connecting the selected line routes its incoming calls to this agent. Existing voice routing will not be overwritten.',
          )}
        </p>
        <button type="button" disabled={busy || !mayConnect} onClick={() => void connect()}>
          {say('Connect selected line for incoming calls')}
        </button>
        {!!lines.length && (
          <ul className="voice-points">
            {lines.map(({ phone_number, status }) => (
              <li key={phone_number}>
                <Ltr text={phone_number} />
                {' · '}
                {status === 'active' ? say('Connected') : say('Setup incomplete')}
              </li>
            ))}
          </ul>
        )}
      </section>
      <p className="ns-faint">
        {say(
          'Business operations require active connections and permissions. Callback requests are saved in the inbox.',
        )}
      </p>
    </div>
  );
}
