import '../panels.css';
import './capabilities.css';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import {
  EarlierChangesNote,
  Failure,
  Loaded,
  Switch,
  useCopyOf,
  useOneAction,
  useUnsavedWork,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import type { CapabilitiesProps } from '../panel-props.ts';
import { phoneErrorText } from '../errors.ts';
import { AdvancedSettings } from './advanced.tsx';
import { CapabilityAssistant } from './assistant.tsx';
import { ActionReceipts } from './receipts.tsx';
import type { CapabilityServiceState, ServiceCatalog, VoiceCapabilityConfiguration } from './records.ts';
import { capabilitiesOf, type Capabilities } from './requests.ts';

/** What the agent may read and do during a call. Changes apply as soon as they are saved, without publishing. */
export default function CapabilitiesPanel({ profile, ...editor }: CapabilitiesProps) {
  const { say } = useI18n();
  const api = useMemo(() => capabilitiesOf(profile.id), [profile.id]);
  const read = useRead(profile.id, () => Promise.all([api.state(), api.catalog()]));
  return (
    <div className="voice-page">
      <header>
        <h2>{say('What can your agent do for your business?')}</h2>
        <p className="muted">
          {say(
            'Sales, appointments, leads or service — describe your goal in your own words. You decide which information and actions to allow for this agent and business.',
          )}
        </p>
      </header>
      <Loaded
        read={read}
        loadingLabel={say('Loading settings…')}
        errorText={(failure) => phoneErrorText(failure, say)}
      >
        {([state, catalog]) => <CapabilityForm api={api} fresh={state} catalog={catalog} {...editor} />}
      </Loaded>
    </div>
  );
}

interface FormProps extends Omit<CapabilitiesProps, 'profile'> {
  api: Capabilities;
  /** The settings as they were last read. */
  fresh: CapabilityServiceState;
  catalog: ServiceCatalog;
}

function CapabilityForm({ api, fresh, catalog, onDirty, onTest, onDesign }: FormProps) {
  const { say } = useI18n();
  const [state, setState] = useState(fresh);
  // includes the version on which the edits are based, so that saving can't undo changes made elsewhere
  const heldIn = ({ configuration, version }: CapabilityServiceState) => ({
    held: { configuration, version },
  });
  const copy = useWorkingCopy({ ...useCopyOf()('capabilities'), isRecord: true }, () => heldIn(fresh));
  const { configuration: working, version } = copy.value.held;
  const setWorking = (configuration: VoiceCapabilityConfiguration) =>
    copy.set({ held: { configuration, version } });
  /** New access tokens by endpoint. They are sent, but never read back or kept. */
  const [tokens, setTokens] = useState<Record<string, string>>({});
  const [isPreparing, setPreparing] = useState(false);
  const { run, busy, error, notice, setNotice } = useOneAction((failure) => phoneErrorText(failure, say));

  const hasTokens = Object.keys(tokens).length > 0;
  const isDirty = copy.isBegun() || hasTokens;
  useUnsavedWork(hasTokens ? say('Access token') : '');

  function show(next: CapabilityServiceState) {
    copy.end();
    refresh(next);
  }
  function refresh(next: CapabilityServiceState) {
    setState(next);
    copy.mergeRecord(heldIn(next));
  }
  // when the owner comes back to this screen, the effect runs again, but an old answer mustn't replace a newer save
  const heard = useRef(fresh);
  const hear = useEffectEvent(() => {
    if (heard.current !== fresh) refresh(fresh);
    heard.current = fresh;
  });
  useEffect(() => hear(), [fresh]);

  const tell = useEffectEvent(onDirty);
  useEffect(() => tell(isDirty || isPreparing), [isDirty, isPreparing]);

  const save = () =>
    run(async () => {
      const saved = await copy.send(() => api.save({ ...state, version }, working, tokens));
      show(saved);
      setTokens({});
      setNotice(
        saved.configuration.enabled
          ? say('Capabilities saved and enabled. Previous verification and action approvals are invalidated.')
          : say('Draft saved for testing. These capabilities are disabled in live calls.'),
      );
      await api.state().then(show, () => {});
    });

  function saveLabel() {
    if (busy) return say('Saving…');
    return working.enabled ? say('Save & enable') : say('Save draft for testing');
  }

  return (
    <>
      {(error || notice) && (
        <div className="web-told">{error ? <Failure>{error}</Failure> : <p role="status">{notice}</p>}</div>
      )}
      <EarlierChangesNote copy={copy} />
      <fieldset className="voice-calm voice-page" disabled={busy}>
        <CapabilityAssistant
          api={api}
          apps={catalog.apps}
          configuration={working}
          version={version}
          canTest={!isDirty && !isPreparing && !busy}
          onApply={setWorking}
          onTest={onTest}
          onDesign={onDesign}
          onWorking={setPreparing}
        />
        <section className="voice-part">
          <Switch
            label={say('Enable capabilities in live calls')}
            checked={working.enabled}
            onChange={(enabled) => setWorking({ ...working, enabled })}
          />
          <button type="button" className="primary" disabled={!isDirty || isPreparing} onClick={save}>
            {saveLabel()}
          </button>
          <p className="ns-faint">
            {say(
              'Permission changes apply immediately. Disabling prevents new operations; requests already sent still require status reconciliation.',
            )}
          </p>
          {state.disabled && <p>{say('Capabilities are currently disabled platform-wide.')}</p>}
        </section>
        <AdvancedSettings
          api={api}
          catalog={catalog}
          configuration={working}
          onChange={(changes: Partial<VoiceCapabilityConfiguration>) =>
            setWorking({ ...working, ...changes })
          }
          configuredTokens={state.configured_tokens}
          tokens={tokens}
          onTokens={setTokens}
        />
        <ActionReceipts
          receipts={state.actions}
          actions={working.actions}
          onCheck={({ id }) =>
            run(async () => {
              await api.checkAction(id);
              refresh(await api.state());
            })
          }
        />
      </fieldset>
    </>
  );
}
