import '../panels.css';
import './campaigns.css';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  Dialog,
  ErrorLine,
  formatCount,
  Icon,
  UserText,
  Placeholder,
  ToneBadge,
  toneOf,
} from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import type { CampaignsProps } from '../panel-props.ts';
import { VoiceCampaignEditor, type FormGuard } from './campaign-editor.tsx';
import { campaignsApi } from './campaigns-api.ts';
import { DoNotCallPanel } from './do-not-call.tsx';
import { workspaceErrorText } from './errors.ts';
import { campaignStatusLabel, statusReasonText } from './labels.ts';
import type { VoiceCampaign, VoiceCampaignOptions } from './records.ts';
import { CampaignRunView } from './run-view.tsx';

type View = 'dashboard' | 'editor' | 'dnc';

/** The list of calling campaigns and, beside it, one campaign, the form of a campaign, or the do-not-call list. */
export default function CampaignsWorkspace({ numbersVersion, onGetNumber, onClose }: CampaignsProps) {
  const speech = useI18n();
  const { say } = speech;
  const [view, setView] = useState<View>('dashboard');
  const [selected, setSelected] = useState('');
  const [editing, setEditing] = useState<VoiceCampaign>();
  /** A campaign that was just created, shown until it has been read. */
  const [saved, setSaved] = useState<VoiceCampaign>();
  const guard = useRef<FormGuard>(null);

  const list = useRead('campaigns', campaignsApi.list);
  const options = useRead('options', campaignsApi.options);
  const campaign = useRead(selected, async () => (selected ? campaignsApi.campaign(selected) : undefined));
  const shown = campaign.data ?? (saved?.id === selected ? saved : undefined);
  if (!selected && list.data?.[0]) setSelected(list.data[0].id);

  const knownNumbers = useRef(numbersVersion);
  const readNumbers = useEffectEvent(() => {
    if (knownNumbers.current === numbersVersion) return;
    knownNumbers.current = numbersVersion;
    void options.reload({ quiet: true });
  });
  useEffect(() => readNumbers(), [numbersVersion]);

  /** Whether another view may replace the form. If the form has unsaved changes, this asks the owner. */
  async function leaveForm() {
    return view !== 'editor' || !guard.current || guard.current.mayLeave();
  }
  async function show(next: View, act?: () => void) {
    if (!(await leaveForm())) return;
    act?.();
    setView(next);
  }
  const openNew = () => {
    if (view !== 'editor' || editing) void show('editor', () => setEditing(undefined));
  };
  const close = async () => (await leaveForm()) && onClose();

  async function changed() {
    await Promise.all([list.reload({ quiet: true }), campaign.reload({ quiet: true })]);
  }
  function keepSaved(one: VoiceCampaign, isViewGone: boolean) {
    if (one.id === selected) campaign.put(one);
    void list.reload({ quiet: true });
    if (isViewGone) return;
    setSaved(one);
    setSelected(one.id);
    setView('dashboard');
  }

  // the focused control may have gone with the previous view
  const main = useRef<HTMLDivElement>(null);
  const place = `${view} ${view === 'editor' ? editing?.id : selected}`;
  useEffect(() => {
    if (document.activeElement === document.body) main.current?.focus();
  }, [place]);

  const failed = [list, options, ...(shown ? [] : [campaign])].filter(({ error }) => error !== undefined);
  return (
    <Dialog title={say('Voice campaigns')} className="vc-dialog" onClose={close} asksItself>
      <div className="vc-side">
        <button type="button" disabled={!options.data} onClick={openNew}>
          <Icon name="plus" size={14} />
          {say('New campaign')}
        </button>
        {list.data ? (
          <CampaignList
            campaigns={list.data}
            selected={view === 'dashboard' ? selected : ''}
            onSelect={(id) => show('dashboard', () => setSelected(id))}
          />
        ) : (
          list.error === undefined && <Placeholder />
        )}
        <button
          type="button"
          className="ghost"
          aria-pressed={view === 'dnc'}
          onClick={() => view !== 'dnc' && show('dnc')}
        >
          {say('Do-not-call list')}
        </button>
        {options.data && (
          <p className="ns-faint">
            {capacityLine(options.data, speech)}
            <CallingLimitsNote options={options.data} />
          </p>
        )}
      </div>
      {/* a new element for each view, so that each view starts at its top */}
      <div ref={main} className="vc-main" tabIndex={-1} key={place}>
        {failed[0] && (
          <ErrorLine
            text={workspaceErrorText(failed[0].error, speech)}
            onRetry={() => Promise.all(failed.map((read) => read.reload({ quiet: true })))}
          />
        )}
        {view === 'editor' && options.data && (
          <VoiceCampaignEditor
            ref={guard}
            options={options.data}
            initial={editing}
            onSaved={keepSaved}
            onCancel={() => setView('dashboard')}
            onGetNumber={onGetNumber}
          />
        )}
        {view === 'dnc' && <DoNotCallPanel />}
        {view === 'dashboard' && shown && (
          <CampaignRunView
            campaign={shown}
            safety={options.data?.safety}
            onEdit={() => show('editor', () => setEditing(shown))}
            onChanged={changed}
          />
        )}
        {view === 'dashboard' && selected && !shown && campaign.error === undefined && <Placeholder />}
        {view === 'dashboard' && list.data?.length === 0 && !selected && (
          <div className="vc-welcome">
            <h2>{say('Hundreds of calls, each one personal.')}</h2>
            <p className="muted">
              {say(
                'Upload a contact list, set a goal and outcomes, and the voice agent dials, talks and records an outcome for every contact. The dashboard shows answers, successes and cost live.',
              )}
            </p>
            <button type="button" className="primary" disabled={!options.data} onClick={openNew}>
              {say('Create your first campaign')}
            </button>
          </div>
        )}
      </div>
    </Dialog>
  );
}

interface ListProps {
  campaigns: VoiceCampaign[];
  selected: string;
  onSelect(id: string): void;
}

function CampaignList({ campaigns, selected, onSelect }: ListProps) {
  const speech = useI18n();
  const { say, lang } = speech;
  if (!campaigns.length) return <p className="empty">{say('No campaigns yet.')}</p>;
  return (
    <ul className="vc-list" aria-label={say('Voice campaigns')}>
      {campaigns.map(({ id, name, status, status_message, counters }) => (
        <li key={id}>
          <button type="button" aria-pressed={id === selected} onClick={() => onSelect(id)}>
            <strong>
              <UserText text={name} />
            </strong>
            <ToneBadge tone={toneOf('callCampaign', status)}>{campaignStatusLabel(status, say)}</ToneBadge>
            <span className="ns-faint">
              {say('{0} contacts · {1} answered', [
                formatCount(counters.contacts, lang),
                formatCount(counters.answered, lang),
              ])}
            </span>
            {status_message && (
              <span className="ns-faint">{statusReasonText('', status_message, speech)}</span>
            )}
          </button>
        </li>
      ))}
    </ul>
  );
}

function capacityLine(
  { capacity, model, calls_enabled }: VoiceCampaignOptions,
  { say }: Pick<ReturnType<typeof useI18n>, 'say'>,
): string {
  const calls = capacity.lines === 1 ? say('1 parallel call') : say('{0} parallel calls', [capacity.lines]);
  const dials =
    capacity.calls_per_second === 1
      ? say('1 dial per second')
      : say('{0} dials per second', [capacity.calls_per_second]);
  const line = say('Capacity: {0}, {1}. Engine: {2}.', [calls, dials, model || say('not set')]);
  return calls_enabled ? line : `${line} ${say('Phone calls are switched off.')}`;
}

/** The limits that the calling safety rules set. */
function CallingLimitsNote({ options: { safety } }: { options: VoiceCampaignOptions }) {
  const { say, lang } = useI18n();
  if (!safety.applies) return null;
  const { start, end } = safety.recipient_hours;
  const dials = formatCount(safety.dials_per_day, lang);
  return (
    <span className="vc-limits">
      {safety.new_account
        ? say('New account: up to {0} people per campaign and {1} calls a day.', [
            formatCount(safety.max_contacts_per_campaign, lang),
            dials,
          ])
        : say('Up to {0} calls a day.', [dials])}{' '}
      {start &&
        end &&
        say(
          'Calls go out only between {0} and {1} in each person’s own time, and never on Friday from 14:00 or on Saturday to Israeli numbers.',
          [start, end],
        )}
    </span>
  );
}
