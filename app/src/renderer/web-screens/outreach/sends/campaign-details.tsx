import { joined } from '../../../words/figures.ts';
import {
  BackButton,
  DetailRow,
  DetailSection,
  formatPlatformTime,
  Loaded,
  Ltr,
  UserText,
  StatTile,
  statusLabel,
  statusTone,
  Table,
  ToneBadge,
} from '../../kit/index.ts';
import { RecipientMessageCopy } from '../../messages/recipient-message.tsx';
import { formatInZone } from '../../messages/send-times.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { useAudience, useAudienceRead } from '../audience.ts';
import { useWords } from '../words.ts';
import { channelLabel, type Campaign, type Recipient } from './campaign-records.ts';
import { EmailExperimentResults } from './experiment-results.tsx';
import { FailureSummary } from './failure-summary.tsx';

const campaignName = ({ name, subject, template_name }: Campaign) => name || subject || template_name;

/** One campaign: its figures, why messages failed, and who got it. */
export function CampaignDetails({ id }: { id: string }) {
  const { say } = useI18n();
  const { api, goToSection } = useAudience();
  const read = useAudienceRead(id, () => api.sends.campaign(id));
  return (
    <section className="aud-profile">
      <header>
        <BackButton autoFocus onClick={() => goToSection('campaigns')}>
          {say('Back')}
        </BackButton>
        <h2 dir="auto">{(read.data && campaignName(read.data.campaign)) || say('Campaign')}</h2>
      </header>
      <Loaded read={read}>
        {({ campaign, failures, recipients }) => (
          <>
            <Facts campaign={campaign} />
            <FailureSummary summary={failures} onRefresh={() => read.reload({ quiet: true })} />
            {campaign.channel === 'email' && (
              <EmailExperimentResults campaignId={id} hasExperiment={campaign.hasExperiment} />
            )}
            <Recipients campaign={campaign} recipients={recipients} />
          </>
        )}
      </Loaded>
    </section>
  );
}

function deliveryLabel({ transport_mode, batch_size, send_strategy }: Campaign, { say }: Speech) {
  const strategies: Record<string, string> = {
    spread: say('Spread over time'),
    scheduled: say('At a specific date and time'),
    window: say('Within a time window'),
  };
  return joined(
    transport_mode === 'graph_batch' ? say('In batches of {0}', [batch_size || 50]) : say('One by one'),
    strategies[send_strategy] ?? say('Sent at once'),
  );
}

function windowLabel(campaign: Campaign, lang: string) {
  if (campaign.send_strategy === 'immediate') return '-';
  const { send_window_start_at, send_window_end_at, next_send_at, zone } = campaign;
  const times = [send_window_start_at, send_window_end_at].filter(Boolean);
  return (times.length ? times : [next_send_at].filter(Boolean))
    .map((time) => formatInZone(time, zone, lang))
    .join(' - ');
}

function Facts({ campaign }: { campaign: Campaign }) {
  const speech = useI18n();
  const { say, lang } = speech;
  const tx = useWords();
  const { dashboard } = useAudience();
  const { status, channel, list_name, sender_phone_number_id, last_error } = campaign;
  const sender = dashboard.data?.senders.find(({ id }) => id === sender_phone_number_id);
  return (
    <>
      <p className="ns-row">
        <ToneBadge tone={statusTone(status)}>{statusLabel(status, speech)}</ToneBadge>
        <span>{channelLabel(channel, say)}</span>
        {list_name && <UserText text={list_name} />}
      </p>
      {last_error && (
        <p className="failure" dir="auto">
          {speech.localizeError(last_error)}
        </p>
      )}
      <div className="aud-metrics">
        <StatTile label={tx('table.total')} value={campaign.total} />
        <StatTile label={tx('table.delivered')} value={campaign.delivered} />
        <StatTile label={tx('table.failed')} value={campaign.failed} />
      </div>
      <DetailSection title={say('Sending details')}>
        <DetailRow label={say('Way of sending')} value={deliveryLabel(campaign, speech)} />
        <DetailRow label={say('Send time')} value={windowLabel(campaign, lang)} />
        {channel === 'whatsapp_template' && (
          <DetailRow
            label={say('Sender')}
            value={<Ltr text={sender?.phone || sender_phone_number_id || '-'} />}
          />
        )}
      </DetailSection>
    </>
  );
}

interface RecipientsProps {
  campaign: Campaign;
  recipients: Recipient[];
}

function Recipients({ campaign, recipients }: RecipientsProps) {
  const speech = useI18n();
  const { say, lang } = speech;
  const tx = useWords();
  const { api } = useAudience();
  const nameOf = (one: Recipient) => one.full_name || one.first_name || one.channel_address || '—';

  const name = (one: Recipient) => <UserText text={nameOf(one)} namesRow />;
  const address = (one: Recipient) => (
    <>
      <span className="ns-faint">
        <Ltr text={one.phone || one.email || one.channel_address} />
      </span>{' '}
      {campaign.channel === 'whatsapp_template' && (
        <RecipientMessageCopy api={api.writing} campaignId={campaign.id} recipientId={one.id} />
      )}
    </>
  );
  const status = (one: Recipient) => (
    <>
      <ToneBadge tone={statusTone(one.delivery_status || one.status)}>
        {statusLabel(one.delivery_status || one.status, speech)}
      </ToneBadge>{' '}
      {one.error && (
        <span className="ns-faint" dir="auto">
          {speech.localizeError(one.error)}
        </span>
      )}
    </>
  );
  const time = (value: string) => formatPlatformTime(value, lang) || '—';
  return (
    <section>
      <h3>{say('Recipients')}</h3>
      <Table
        label={say('Recipients')}
        rows={recipients}
        empty={say('Nobody has been sent this campaign yet.')}
        columns={[
          {
            id: 'contact',
            label: say('Contact'),
            stack: true,
            sortValue: nameOf,
            cell: (one) => (
              <>
                {name(one)}
                {address(one)}
              </>
            ),
          },
          {
            id: 'status',
            label: tx('table.status'),
            stack: true,
            sortValue: (one) => one.delivery_status || one.status,
            cell: status,
          },
          {
            id: 'sent',
            label: tx('table.sent'),
            sortValue: (one) => one.sent_at,
            cell: (one) => time(one.sent_at),
          },
          {
            id: 'delivered',
            label: tx('table.delivered'),
            sortValue: (one) => one.delivered_at,
            cell: (one) => time(one.delivered_at),
          },
        ]}
        narrowRow={{
          title: name,
          sub: (one) => (
            <>
              {status(one)} {address(one)}
            </>
          ),
        }}
      />
    </section>
  );
}
