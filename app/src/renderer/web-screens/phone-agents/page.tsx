import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useSearchParams } from 'react-router';
import { route } from '../../../shared/platform-path.ts';
import { asRecord } from '../../screens/host/index.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import {
  BackButton,
  deferredFeature,
  ErrorLine,
  Failure,
  Icon,
  Placeholder,
  useConfirmDialog,
  useFocusBack,
  useOneAction,
} from '../kit/index.ts';
import { useI18n, useRead, useScreen } from '../runtime/index.ts';
import { AgentSwitcher } from './agent-switcher.tsx';
import { readCheckoutReturn, RETURN_KEYS } from './checkout-return.ts';
import type { FlowEditorHandle } from './editor/flow-editor.tsx';
import { phoneErrorText } from './errors.ts';
import {
  CampaignsWorkspace,
  LiveCallsWorkspace,
  PhoneNumbersWorkspace,
  type CheckoutReturn,
} from './panels.ts';
import {
  firstWhole,
  readList,
  readProfile,
  sentLanguage,
  wholeProfile,
  type ListedProfile,
  type VoiceAgentProfile,
} from './records.ts';
import { businesses, voiceFlowsRequest } from './request.ts';

const FlowEditor = deferredFeature(() => import('./editor/flow-editor.tsx'));
const TemplateLibrary = deferredFeature(() => import('./templates/template-library.tsx'));

/** The voice agents of one business: the selected one in its editor, and the dialogs opened from the page. */
export function VoiceFlowsPage() {
  const { say, lang } = useI18n();
  const { business: here, window: around } = useScreen();
  const confirmDialog = useConfirmDialog();
  const [business, setBusiness] = useState(here);
  const [open, setOpen] = useState<{ business: string; profile?: VoiceAgentProfile }>();
  const [isLibraryOpen, setLibraryOpen] = useState(false);
  useFocusBack(isLibraryOpen);
  const { busy, error, setError, run } = useOneAction((failure) => phoneErrorText(failure, say));
  const editor = useRef<FlowEditorHandle>(null);

  const access = useRead('access', async () => {
    const [answer, all] = await Promise.all([voiceFlowsRequest(route`/access`), businesses.list()]);
    return { isOn: asRecord(answer).enabled === true, businesses: all };
  });
  // an open editor stays, even if a later check says that the account has no access
  const [isOn, setOn] = useState(false);
  if (access.data?.isOn && !isOn) setOn(true);

  const profiles = useRead(isOn ? `profiles ${business}` : '', async () =>
    isOn
      ? readList(await voiceFlowsRequest(route`/profiles?business_id=${business}`, { pack: 'draft' }))
      : [],
  );
  const list = isOn ? profiles.data : undefined;
  const profile = open?.business === business ? open.profile : undefined;
  /** Shows `next` if the agent with this id is still the open one. */
  const replaceOpenAgent = (id: string | undefined, next: VoiceAgentProfile | undefined) =>
    setOpen((now) =>
      (now?.business === business ? now.profile?.id : undefined) === id ? { business, profile: next } : now,
    );
  /** Opens the first agent, or takes a newer version of the open one, which stays even if the list has lost it. */
  const followList = useEffectEvent(async (rows: ListedProfile[], isWanted: () => boolean) => {
    const listed = rows.filter(({ id, version }) => id === profile?.id && version !== profile.version);
    const next = await firstWhole(profile ? listed : rows);
    if (isWanted() && (next || !profile)) replaceOpenAgent(profile?.id, next);
  });
  useEffect(() => {
    if (!list) return undefined;
    let isWanted = true;
    void followList(list, () => isWanted);
    return () => void (isWanted = false);
  }, [list, profile?.id]);

  const all = access.data?.businesses ?? [];
  const businessName = all.find(({ id }) => id === business)?.name || say('My business');

  async function mayLeave() {
    if (!editor.current?.isDirty()) return true;
    const isDropped = await confirmDialog({
      title: say('You have unsaved edits. Leave and discard them?'),
      confirmLabel: say('Discard'),
      cancelLabel: say('Keep editing'),
      danger: true,
      dedupeKey: 'voice-agents-leave',
    });
    if (isDropped) editor.current?.giveUp();
    return isDropped;
  }

  const work = async (action: () => Promise<void>) => (await mayLeave()) && run(action);
  /** Clears the previous error, then runs `change`, which shows something else. */
  function clearErrorThen(change: () => void) {
    setError('');
    change();
  }
  const createAgent = (template_id: string, template_version: number) =>
    work(async () => {
      const body = { business_id: business, language: sentLanguage(lang), template_id, template_version };
      const made = readProfile(await voiceFlowsRequest(route`/profiles`, { method: 'POST', body }));
      profiles.put([made, ...(profiles.data ?? [])]);
      // the owner may have closed the library by now, and be editing the open agent
      if (!editor.current?.isDirty()) setOpen({ business, profile: made });
      setLibraryOpen(false);
    });
  const createBusiness = (name: string) =>
    work(async () => {
      const hasWaited = ownerWaits();
      const made = await businesses.create(name);
      if (access.data) access.put({ ...access.data, businesses: [...all, made] });
      if (hasWaited()) setBusiness(made.id);
      void around.rereadBusinesses();
    });
  function takeSaved(saved: VoiceAgentProfile) {
    profiles.put((profiles.data ?? []).map((one) => (one.id === saved.id ? saved : one)));
    replaceOpenAgent(saved.id, saved); // does nothing if the owner has opened another agent meanwhile
  }
  async function openAgent(listed: ListedProfile) {
    try {
      const next = await wholeProfile(listed);
      if (await mayLeave()) clearErrorThen(() => setOpen({ business, profile: next }));
    } catch (failure) {
      setError(phoneErrorText(failure, say));
    }
  }

  // --- the dialogs over the page ---
  const [liveCall, setLiveCall] = useState<string>();
  const [areCampaignsOpen, setCampaignsOpen] = useState(false);
  /** `link` counts the links that have opened this dialog, so that each of them opens it anew. */
  const [numbers, setNumbers] = useState<{
    tab: CheckoutReturn['tab'];
    back?: CheckoutReturn;
    link?: number;
  }>();
  const [numbersVersion, setNumbersVersion] = useState(0);
  const getNumber = () => setNumbers({ tab: 'numbers' });

  const [query, setQuery] = useSearchParams();
  const followQuery = useEffectEvent(() => {
    const back = readCheckoutReturn(query);
    if (back || query.get('numbers'))
      setNumbers((before) => ({ tab: back?.tab ?? 'numbers', back, link: (before?.link ?? 0) + 1 }));
    const rest = new URLSearchParams(query);
    for (const key of [...RETURN_KEYS, 'numbers']) rest.delete(key);
    if (rest.size !== query.size) setQuery(rest, { replace: true });
  });
  useEffect(() => {
    if (isOn) followQuery();
  }, [isOn, query]);

  const openLibrary = () => clearErrorThen(() => setLibraryOpen(true));
  const header = (
    <header className="voice-head">
      <div className="voice-title">
        <BackButton
          className="ghost tiny-btn"
          aria-label={say('Back to agents')}
          data-tip={say('Back to agents')}
          onClick={around.backToChat}
        />
        <h1>{say('Voice agents')}</h1>
        <span className="muted">{say('Service and sales conversations')}</span>
      </div>
      {isOn && (
        <AgentSwitcher
          busy={busy || !list}
          businesses={all}
          business={business}
          businessName={businessName}
          profiles={list ?? []}
          profile={profile}
          onBusiness={async (id) => (await mayLeave()) && clearErrorThen(() => setBusiness(id))}
          onProfile={openAgent}
          onNewBusiness={createBusiness}
          onNewAgent={openLibrary}
        />
      )}
      {isOn && (
        <div className="ns-row">
          <button type="button" className="ghost" onClick={getNumber}>
            {say('Numbers and balance')}
          </button>
          <button type="button" className="ghost" onClick={() => setCampaignsOpen(true)}>
            {say('Campaigns')}
          </button>
          <button type="button" className="ghost" onClick={() => setLiveCall('')}>
            {say('Live calls')}
          </button>
          <button type="button" className="ghost" disabled={busy} onClick={openLibrary}>
            {say('Templates')}
          </button>
        </div>
      )}
    </header>
  );

  if (!isOn)
    return (
      <div className="ns-page wide voice-screen">
        {header}
        {access.error !== undefined ? (
          <ErrorLine text={phoneErrorText(access.error, say)} onRetry={() => access.reload()} />
        ) : access.data ? (
          <p className="empty" role="alert">
            {say('This feature is unavailable for this account.')}
          </p>
        ) : (
          <Placeholder label={say('Loading…')} />
        )}
      </div>
    );

  return (
    <div className="ns-page wide voice-screen">
      {header}
      <Failure>{error}</Failure>
      {isLibraryOpen && (
        <TemplateLibrary
          busy={busy}
          businessName={businessName}
          onCreate={createAgent}
          onClose={() => clearErrorThen(() => setLibraryOpen(false))}
        />
      )}
      {/* hidden rather than removed, since the editor may have unsaved edits */}
      <div hidden={isLibraryOpen}>
        {profile ? (
          <FlowEditor
            key={profile.id}
            ref={editor}
            initial={profile}
            onSaved={takeSaved}
            onLiveCall={setLiveCall}
            onGetNumber={getNumber}
          />
        ) : profiles.error !== undefined ? (
          <ErrorLine text={phoneErrorText(profiles.error, say)} onRetry={() => profiles.reload()} />
        ) : open?.business !== business || busy ? (
          <Placeholder label={say('Loading…')} />
        ) : (
          <div className="empty voice-first">
            <Icon name="phone" size={24} />
            <h2>{say('Natural conversation. A defined process.')}</h2>
            <p>
              {say(
                'Create a voice agent for your business, describe its goal and test the conversation from greeting to outcome.',
              )}
            </p>
            <button type="button" className="primary" onClick={openLibrary}>
              {say('Create your first agent')}
            </button>
          </div>
        )}
      </div>
      {liveCall !== undefined && (
        <LiveCallsWorkspace
          key={business}
          business={business}
          initialCall={liveCall}
          onClose={() => setLiveCall(undefined)}
        />
      )}
      {areCampaignsOpen && (
        <CampaignsWorkspace
          numbersVersion={numbersVersion}
          onGetNumber={getNumber}
          onClose={() => setCampaignsOpen(false)}
        />
      )}
      {numbers && (
        <PhoneNumbersWorkspace
          key={numbers.link}
          initialTab={numbers.tab}
          stripeReturn={numbers.back}
          onClose={() => {
            setNumbers(undefined);
            setNumbersVersion((version) => version + 1);
          }}
        />
      )}
    </div>
  );
}
