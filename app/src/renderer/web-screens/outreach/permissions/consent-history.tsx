import { useState } from 'react';
import { joined } from '../../../words/figures.ts';
import {
  BackButton,
  ColumnsPicker,
  Loaded,
  Ltr,
  Pager,
  Table,
  ToneBadge,
  type Column,
  type TableSort,
} from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { useAudience, useAudienceRead, useLatestAnswer } from '../audience.ts';
import { nameOf } from '../records.ts';
import { CHANNELS, consentWords, type Consent, type ConsentChangeEvent } from './consent-records.ts';

/** One contact's consent, restrictions and recorded changes. */
export function ConsentHistory({ contactId, onClose }: { contactId: string; onClose(): void }) {
  const speech = useI18n();
  const { say } = speech;
  const words = consentWords(speech);
  const { api } = useAudience();
  const [page, setPage] = useState(0);
  const [sort, setSort] = useState<TableSort>({ key: 'occurred_at', direction: 'desc' });
  const read = useAudienceRead(JSON.stringify([contactId, page, sort]), () =>
    api.consentHistory(contactId, page, sort),
  );
  const { shown, isOld } = useLatestAnswer(read);
  const columns: Column<ConsentChangeEvent>[] = [
    {
      id: 'occurred_at',
      label: say('When'),
      sortable: true,
      cell: ({ occurred_at }) => words.date(occurred_at),
    },
    {
      id: 'change',
      label: say('What changed'),
      stack: true,
      cell: ({ before, after, consent }) => (
        <>
          <strong>{words.state(after)}</strong>
          <span className="ns-faint">
            {joined(
              before && before !== after
                ? say('Before: {0}', [words.state(before)])
                : say('Consent details updated'),
              consent.sms_opt_out && say('SMS · Opted out'),
              consent.whatsapp_opt_out && say('WhatsApp opt-out'),
            )}
          </span>
        </>
      ),
    },
    {
      id: 'actor_id',
      label: say('By'),
      sortable: true,
      stack: true,
      cell: ({ actor_kind, actor_id }) => (
        <>
          <span>{words.actor(actor_kind)}</span>
          <span className="ns-faint" dir="ltr">
            {actor_id}
          </span>
        </>
      ),
    },
    {
      id: 'source',
      label: say('Source'),
      sortable: true,
      cell: ({ source }) => words.source(source),
    },
  ];

  return (
    <section className="aud-profile">
      <header>
        <BackButton autoFocus onClick={onClose}>
          {say('Back to mailing permissions')}
        </BackButton>
      </header>
      <Loaded read={{ ...read, data: shown }} errorText={() => say('Could not load data.')}>
        {({ contact, blocks, events, count }) => (
          <>
            <h2 dir="auto">{nameOf(contact)}</h2>
            <p className="ns-row">
              <Ltr text={joined(contact.email, contact.phone)} />
              <ToneBadge tone={contact.status === 'active' ? 'default' : 'red'}>
                {words.state(contact.status)}
              </ToneBadge>
            </p>
            <ConsentRecords consent={contact.consent} />
            {!!blocks.length && <h3>{say('Email restrictions')}</h3>}
            {blocks.map((block) =>
              block.scope === 'global' ? (
                <div key={block.id}>
                  <p>{say('Mail service restriction')}</p>
                  <p className="ns-faint">
                    {say('Restriction details are not associated with this account and are not displayed.')}
                  </p>
                </div>
              ) : (
                <div key={block.id}>
                  <p dir="auto">{block.app_name}</p>
                  <p className="ns-faint">
                    {joined(
                      words.date(block.created_at),
                      words.source(block.source),
                      block.reason || words.none,
                    )}
                  </p>
                </div>
              ),
            )}
            <div className="aud-ends">
              <h3>{say('Change history')}</h3>
              <ColumnsPicker tableId="permission-history" columns={columns} />
            </div>
            <div className={isOld ? 'aud-old' : undefined} aria-busy={isOld}>
              <Table
                label={say('Permission history')}
                tableId="permission-history"
                rows={events}
                sort={sort}
                onSort={(next) => {
                  setSort(next);
                  setPage(0);
                }}
                empty={say(
                  'No saved history for this record. New auditing does not reconstruct past changes.',
                )}
                columns={columns}
              />
            </div>
            <Pager page={page} count={count} disabled={isOld} setPage={setPage} />
          </>
        )}
      </Loaded>
    </section>
  );
}

function ConsentRecords({ consent }: { consent: Consent }) {
  const speech = useI18n();
  const { say } = speech;
  const words = consentWords(speech);
  const names = { email: say('Email'), whatsapp: say('WhatsApp'), sms: say('SMS') };
  return (
    <div className="web-grid aud-top">
      {CHANNELS.map((channel) => {
        const optIn = consent.optIns[channel];
        return (
          <section key={channel} className="web-details">
            <h3>{names[channel]}</h3>
            {optIn ? (
              <dl>
                <div>
                  <dt>{say('Consent recorded')}</dt>
                  <dd>{words.date(optIn.granted_at)}</dd>
                </div>
                <div>
                  <dt>{say('Source')}</dt>
                  <dd dir="auto">{optIn.source}</dd>
                </div>
                <div>
                  <dt>{say('Evidence')}</dt>
                  <dd dir="auto">{optIn.evidence || words.none}</dd>
                </div>
              </dl>
            ) : (
              <p className="muted">{say('No recorded mailing consent')}</p>
            )}
            {channel === 'sms' && consent.sms_opt_out && (
              <ToneBadge tone="red">{say('SMS · Opted out')}</ToneBadge>
            )}
            {channel === 'whatsapp' && consent.whatsapp_opt_out && (
              <p>
                <ToneBadge tone="red">{say('WhatsApp opt-out')}</ToneBadge>{' '}
                {joined(words.date(consent.unsubscribed_at), words.source(consent.unsubscribe_source))}
              </p>
            )}
          </section>
        );
      })}
    </div>
  );
}
