import { route } from '../../../../shared/platform-path.ts';
import { useEffect, useRef, useState } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import { openAddress } from '../../../screens/host/index.ts';
import { canonicalMailbox, isSameMailbox } from '../../../shared/mailbox.ts';
import {
  Field,
  LockedFields,
  EarlierChangesNote,
  Loaded,
  Ltr,
  Outcome,
  TextInput,
  useOneAction,
  useWorkingCopy,
  type RunAction,
} from '../../kit/index.ts';
import { useI18n, useWhileShown, useRead, useScreen, type Read } from '../../runtime/index.ts';
import { DomainConnectionGuide } from './connection-guide.tsx';
import {
  consentTexts,
  fieldNames,
  PROFILE,
  type DomainSetup,
  type ProviderStatus,
  type SenderProfile,
} from './setup.ts';

const ASKS_GOOGLE_EVERY_MS = 2000;
const GOOGLE_TAKES_AT_MOST_MS = 5 * 60_000;

interface Props {
  api: DomainSetup;
  /** The sender's id. */
  appId: string;
  /** The bought domain that the owner has picked. Each pick is a new object, so that it can be picked again. */
  selected: { domain: string } | undefined;
  bought: string[];
  /** Whether the sender is ready, and doesn't send from a Gmail account. */
  isActive: boolean;
  /** Called when the senders have to be read again. */
  onChanged(status: ProviderStatus): void;
}

/** Sets up a sender on the business's domain: its details first, then the domain's connection. */
export function DomainSenderSetup(props: Props) {
  const { api, onChanged } = props;
  const read = useRead('email provider', async () => {
    const status = await api.status();
    onChanged(status);
    return status;
  });
  return <Loaded read={read}>{(status) => <Setup {...props} status={status} read={read} />}</Loaded>;
}

interface SetupProps extends Props {
  status: ProviderStatus;
  read: Read<ProviderStatus>;
}

type Details = SenderProfile & { consents: Record<string, boolean> };

function Setup({ api, appId, selected, bought, isActive, status, read }: SetupProps) {
  const { say } = useI18n();
  const copy = useWorkingCopy<Details>(
    useScreen().copyOf('sending profile', appId, route`/api/apps/${appId}/email-provider`),
    () => ({
      ...{ ...status.profile, consents: {} },
    }),
  );
  const { set, mergeRecord } = copy;
  const { consents, ...profile } = copy.value;
  useEffect(() => void mergeRecord({ ...status.profile, consents: {} }), [status.profile, mergeRecord]);
  const [isEditing, setEditing] = useState(false);
  const [wasChecked, setChecked] = useState(false);
  const { running, busy, notice, error, ...one } = useOneAction();
  const isOpen = isEditing || !status.isAccepted;

  const taken = useRef(selected);
  useEffect(() => {
    if (!selected || taken.current === selected) return;
    taken.current = selected;
    set({ domain: selected.domain });
    setEditing(true);
  }, [selected, set]);

  const run: RunAction = (step, name) =>
    one.run(() => {
      setChecked(false);
      return step();
    }, name);
  const complete = () =>
    run(async () => {
      const outcome = await saveOver(copy, {
        read: async () => ({ ...(await api.status()).profile, consents: {} }),
        write: ({ consents: given, ...next }) => api.complete(next, given),
        nameOf: (field) => names[field as keyof SenderProfile],
      });
      if (!outcome) return '';
      copy.end();
      await read.reload({ quiet: true });
      setEditing(false);
      return say('Sending profile saved. Verify the domain and enable sending to start.');
    }, 'complete');
  const activate = () =>
    run(async () => {
      if (!status.isSending) await api.turnOn();
      await api.useForMarketing();
      await read.reload({ quiet: true });
      return say('Domain activated for marketing. Select it when creating a campaign.');
    }, 'activate');
  const onDomain = (what: 'connect' | 'check') =>
    run(async () => {
      await api[what](status.profile.domain);
      await read.reload({ quiet: true });
      setChecked(true);
    });

  const names = fieldNames(say);
  const texts = consentTexts(say);
  const wanted = status.requiredConsents ?? Object.keys(texts);
  const isComplete =
    status.requiredFields.every((key) => !!profile[key as keyof SenderProfile]?.trim()) &&
    wanted.every((key) => consents[key]);

  return (
    <section className="msg-editor" aria-label={say('Business domain')}>
      {isOpen ? (
        <form
          className="msg-editor"
          onSubmit={(event) => {
            event.preventDefault();
            void complete();
          }}
        >
          <EarlierChangesNote copy={copy} />
          <LockedFields while={running === 'complete'}>
            <div className="web-grid">
              {(['domain', ...PROFILE] as const).map((key) => (
                <Field key={key} label={names[key]}>
                  <TextInput
                    dir={['domain', 'website', 'sender_email', 'reply_to'].includes(key) ? 'ltr' : 'auto'}
                    value={profile[key]}
                    onChange={(text) => set({ [key]: text })}
                  />
                </Field>
              ))}
            </div>
            <fieldset className="msg-fields">
              <legend>{say('Responsible sending')}</legend>
              {wanted.map((key) => (
                <label key={key} className="msg-check">
                  <input
                    type="checkbox"
                    checked={consents[key] === true}
                    onChange={({ target }) => set({ consents: { ...consents, [key]: target.checked } })}
                  />
                  <span className="ns-grow">{texts[key] ?? key}</span>
                </label>
              ))}
            </fieldset>
          </LockedFields>
          <div className="ns-row">
            {isEditing && status.isAccepted && (
              <button
                type="button"
                onClick={() => {
                  copy.discard();
                  setEditing(false);
                }}
              >
                {say('Cancel')}
              </button>
            )}
            <button type="submit" className="primary" disabled={busy || !isComplete}>
              {running === 'complete' ? say('Saving…') : say('Save sending details')}
            </button>
          </div>
          <GoogleWay
            api={api}
            address={profile.sender_email}
            isDisabled={busy || !wanted.every((key) => consents[key])}
            run={run}
            onConnected={async (address) => {
              await api.activateGoogle(profile.sender_name, address);
              await read.reload({ quiet: true });
              setEditing(false);
            }}
          />
        </form>
      ) : (
        <>
          {status.mode === 'custom_domain' ? (
            <DomainConnectionGuide
              {...{ status, isActive, wasChecked }}
              isBought={bought.includes(status.profile.domain)}
              running={running}
              onConnect={() => onDomain('connect')}
              onCheck={() => onDomain('check')}
              onActivate={activate}
            />
          ) : (
            <p>
              {say('This sender uses a Google account.')} <Ltr text={status.gmail} />
            </p>
          )}
          <button type="button" disabled={busy} onClick={() => setEditing(true)}>
            {say('Edit sending details')}
          </button>
        </>
      )}
      <Outcome notice={notice} error={error} />
    </section>
  );
}

interface GoogleProps {
  api: DomainSetup;
  address: string;
  isDisabled: boolean;
  run: RunAction;
  onConnected(address: string): Promise<void>;
}

/** For a domain whose email is at Google. The app waits until the owner has signed in there in the browser. */
function GoogleWay({ api, address, isDisabled, run, onConnected }: GoogleProps) {
  const { say } = useI18n();
  const [waitsUntil, setWaitsUntil] = useState(0);

  const begin = () =>
    run(async () => {
      if (!canonicalMailbox(address))
        throw new Error(say('Enter a valid Google account address (Gmail or Google Workspace).'));
      await openAddress(await api.googlePage(canonicalMailbox(address)));
      setWaitsUntil(Date.now() + GOOGLE_TAKES_AT_MOST_MS);
    });
  useWhileShown(
    ({ every }) => {
      if (!waitsUntil) return;
      every(
        ASKS_GOOGLE_EVERY_MS,
        async () => {
          if (Date.now() > waitsUntil) return setWaitsUntil(0);
          const { gmail } = await api.status();
          if (!isSameMailbox(gmail, address)) return;
          // this action doesn't start while another one runs; the next regular check tries again
          await run(async () => {
            setWaitsUntil(0);
            await onConnected(gmail);
            return say('Your Google account is connected, and sends from now on.');
          });
        },
        { whileHidden: true },
      );
    },
    [waitsUntil, address],
  );
  return (
    <details className="msg-more">
      <summary>{say('My domain’s email is at Google')}</summary>
      <p className="ns-faint">
        {say('Sign in with the sender’s Google account in your browser. No records are needed then.')}
      </p>
      {waitsUntil ? (
        <p className="ns-row" role="status">
          {say('Waiting for Google…')}
          <button type="button" onClick={() => setWaitsUntil(0)}>
            {say('Cancel')}
          </button>
        </p>
      ) : (
        <button type="button" disabled={isDisabled} onClick={begin}>
          {say('Sign in with Google')}
        </button>
      )}
    </details>
  );
}
