import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { isolate } from '../../../words/isolate.ts';
import { Failure, ToneBadge, toneOf, useAsShown, useConfirmDialog, useOneAction } from '../../kit/index.ts';
import { useI18n, useLivePoll, useRead, useScreen } from '../../runtime/index.ts';
import { asRecord, asText } from '../../../screens/host/index.ts';
import { campaignsApi } from './campaigns-api.ts';
import { ConsentStartPanel } from './consent-start.tsx';
import { ContactImportPanel } from './contact-import.tsx';
import { ContactsPanel, useContacts } from './contacts-panel.tsx';
import { workspaceErrorText } from './errors.ts';
import { campaignStatusLabel, statusReasonText } from './labels.ts';
import { LiveFigures } from './live-figures.tsx';
import type { CampaignState, CampaignStatsSnapshot, VoiceCampaign, VoiceCampaignSafety } from './records.ts';
import { isFinalStatus, RehearsalCallsPanel } from './rehearsals.tsx';

interface Props {
  campaign: VoiceCampaign;
  /** Undefined until the platform has said which rules apply. */
  safety: VoiceCampaignSafety | undefined;
  onEdit(): void;
  /** Called when the campaign has changed and has to be read again. */
  onChanged(): Promise<void>;
}

const POLLS_A_CONTACT_READ = 4;

const waitingIn = ({ by_status }: CampaignStatsSnapshot) => by_status.pending ?? 0;

/** One campaign: its figures, and the buttons that its status allows. */
export function CampaignRunView({ campaign, safety, onEdit, onChanged }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const { saveFile, toast } = useScreen();
  const confirm = useConfirmDialog();
  const isAsShown = useAsShown();
  const { id, config } = campaign;
  const statsPath = `/${id}/stats`;
  const poll = useLivePoll(statsPath, campaignsApi.stats);
  const [open, setOpen] = useState<'' | 'list' | 'consent'>('');
  const [calledNumber, setCalledNumber] = useState('');
  const contacts = useContacts(id);
  const waiting = poll.data ? waitingIn(poll.data) : undefined;
  /** How many people will be called, as shown while the owner confirms. Checked again just before the start. */
  const [shownCount, setShownCount] = useState<number>();
  if (open === 'consent' && shownCount === undefined && waiting !== undefined) setShownCount(waiting);
  const rehearsals = useRead(`rehearsals ${id}`, () => campaignsApi.rehearsals(id));

  // A second Enter must not call people by accident. So after a change of status the focus goes to the row of buttons,
  // not to a new button, and after adding a list it doesn't go to "Start".
  const actions = useRef<HTMLDivElement>(null);
  const { busy, error, setError, run, stop, isStopping } = useOneAction(
    (failure) => workspaceErrorText(failure, speech),
    actions,
  );
  /** Saving results is an action of its own, so that the campaign can be stopped meanwhile. */
  const saving = useOneAction(undefined, actions);
  // when a panel closes, the button that opened it gets the focus back
  const wasOpen = useRef(open);
  useEffect(() => {
    const opener = wasOpen.current === 'list' ? '.vc-add-list' : 'button';
    if (wasOpen.current && !open) actions.current?.querySelector<HTMLElement>(opener)?.focus();
    wasOpen.current = open;
  }, [open]);

  // ignores an answer about the status if it was requested before the owner changed the status
  const [changed, setChanged] = useState<{ state: CampaignState; at: number }>();
  const live = poll.data && poll.data.askedAt >= (changed?.at ?? 0) ? poll.data.campaign : changed?.state;
  const { status, status_reason, status_message } = live ?? campaign;
  const reason = status === 'running' ? '' : statusReasonText(status_reason, status_message, speech);

  const polls = useRef(0);
  const calls = useRef(0);
  const followPoll = useEffectEvent(() => {
    const before = calls.current;
    calls.current = poll.data?.active_calls.length ?? 0;
    // calls go on after a campaign was stopped: read the contacts again when one has ended
    const isDue =
      status === 'running' ? ++polls.current % POLLS_A_CONTACT_READ === 0 : calls.current < before;
    if (isDue) void contacts.reload();
    const isRehearsing = calledNumber || rehearsals.data?.some((call) => !isFinalStatus(call.status));
    if (isRehearsing) void rehearsals.reload({ quiet: true });
  });
  useEffect(() => {
    if (poll.at) followPoll();
  }, [poll.at]);

  const shownStatus = useRef(status);
  const followStatus = useEffectEvent(() => {
    if (shownStatus.current === status) return;
    shownStatus.current = status;
    void contacts.reload();
    if (campaign.status !== status) void onChanged();
    // if the owner was being asked about a start, the question is closed: somebody else has changed the status, or an
    // earlier start has worked although its answer was lost
    setOpen((now) => (now === 'consent' ? '' : now));
  });
  useEffect(() => followStatus(), [status]);

  /** The status that the owner asked for last. A stop cancels a start that is still being checked. */
  const requestedStatus = useRef('');
  async function changeStatus(next: 'running' | 'paused' | 'stopped') {
    if (next === 'running' && requestedStatus.current !== next) return;
    await campaignsApi.setStatus(id, next);
    if (requestedStatus.current === next)
      setChanged({
        state: { status: next, status_reason: 'owner', status_message: undefined },
        at: Date.now(),
      });
    await onChanged();
  }
  /**
   * Whether the owner sees the current campaign. Checked before a start, so that people are called only at the hours,
   * from the phone numbers and for the budget shown, and no more people than shown.
   */
  function isCampaignShown() {
    requestedStatus.current = 'running';
    const seen = open === 'consent' ? shownCount : waiting;
    return isAsShown({
      seen: { config, people: seen },
      async read() {
        const [now, stats] = await Promise.all([campaignsApi.campaign(id), campaignsApi.stats(statsPath)]);
        const people = waitingIn(stats);
        return { config: now.config, people: seen === undefined || people < seen ? seen : people };
      },
      async show(now) {
        setShownCount(now?.people);
        await onChanged();
        setOpen('consent'); // asks the owner again, now with the current settings
      },
    });
  }
  function start() {
    setError('');
    setShownCount(undefined);
    if (safety?.applies) setOpen('consent');
    else void run(async () => void ((await isCampaignShown()) && (await changeStatus('running'))));
  }
  function end(next: 'paused' | 'stopped') {
    requestedStatus.current = next;
    return stop(() => changeStatus(next), next);
  }
  async function askToStop() {
    const isSure = await confirm({
      title: say('Stop the campaign for good?'),
      message: say('It cannot be restarted.'),
      confirmLabel: say('Stop'),
      danger: true,
    });
    if (isSure) await end('stopped');
  }
  const rehearse = () =>
    run(async () => {
      setCalledNumber('');
      setCalledNumber(asText(asRecord(await campaignsApi.rehearse(id)).to));
      await rehearsals.reload({ quiet: true });
    });
  const saveResults = () =>
    saving.run(async () => {
      setError('');
      try {
        const file = await campaignsApi.results(id);
        // `saveFile` drops everything before a slash in the file's name
        const name = campaign.name.replace(/[/\\]/g, '-') || 'campaign';
        const { saved } = await saveFile(`${name}.csv`, file);
        if (saved) toast(say('Results saved'), 'ok');
      } catch {
        setError(say('Export failed.'));
      }
    });

  const is = (...statuses: string[]) => statuses.includes(status);
  return (
    <div className="vc-panel">
      <header className="vc-title">
        <h2 dir="auto">{campaign.name}</h2>
        <ToneBadge tone={toneOf('callCampaign', status)}>
          {campaignStatusLabel(status, say)}
          {reason && ` · ${reason}`}
        </ToneBadge>
      </header>
      <div ref={actions} className="ns-row vc-actions" tabIndex={-1}>
        {is('draft', 'paused', 'completed') && (
          <button
            type="button"
            className="primary"
            disabled={busy || isStopping() || !safety || open === 'consent'}
            onClick={start}
          >
            {is('draft') ? say('Start') : say('Resume')}
          </button>
        )}
        {is('running') && (
          <button type="button" disabled={isStopping('paused')} onClick={() => end('paused')}>
            {say('Pause')}
          </button>
        )}
        {is('running', 'paused') && (
          <button type="button" disabled={isStopping('stopped')} onClick={askToStop}>
            {say('Stop')}
          </button>
        )}
        {!is('stopped') && (
          <button type="button" disabled={busy} onClick={rehearse}>
            {say('Rehearsal call to me')}
          </button>
        )}
        {!is('running', 'stopped') && (
          <button type="button" onClick={onEdit}>
            {say('Edit')}
          </button>
        )}
        {!is('stopped') && (
          <button type="button" className="vc-add-list" disabled={!safety} onClick={() => setOpen('list')}>
            {say('Add a list')}
          </button>
        )}
        <button type="button" disabled={saving.busy} onClick={saveResults}>
          {say('Export results')}
        </button>
      </div>
      <Failure>{error || contacts.error}</Failure>
      {calledNumber && <p role="status">{say('Calling you now on {0}', [isolate(calledNumber)])}</p>}
      {poll.error !== null && (
        <p className="muted" role="status">
          {say('Updates are delayed. Showing the last snapshot.')}
        </p>
      )}
      {safety && open === 'consent' && (
        <ConsentStartPanel
          campaign={campaign}
          safety={safety}
          left={shownCount}
          isCounting={!poll.data && poll.error === null}
          onCancel={() => setOpen('')}
          onAddList={() => setOpen('list')}
          isShown={isCampaignShown}
          onConfirmed={async () => {
            await changeStatus('running');
            setOpen('');
          }}
        />
      )}
      {safety && open === 'list' && (
        <ContactImportPanel
          campaign={campaign}
          safety={safety}
          onClose={() => setOpen('')}
          onAdded={() => {
            void contacts.reload();
            void onChanged();
          }}
        />
      )}
      {poll.data && <LiveFigures stats={poll.data} config={config} status={status} />}
      <RehearsalCallsPanel calls={rehearsals.data ?? []} />
      <ContactsPanel contacts={contacts} outcomes={config.outcomes} />
    </div>
  );
}
