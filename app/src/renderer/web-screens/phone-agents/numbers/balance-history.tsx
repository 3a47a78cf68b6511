import { ErrorLine, Ltr, Placeholder, Table, type Column } from '../../kit/index.ts';
import { useI18n, type Read } from '../../runtime/index.ts';
import { formatSignedUsdCents, formatUsdCents } from './money.ts';
import type { WalletEntry, WalletHistory } from './records.ts';
import { formatPlatformDateTime } from './times.ts';
import { autoTopUpAttemptLine } from './top-up.ts';
import { walletEntryLabel } from './wallet-texts.ts';

const SHOWN_ATTEMPTS = 5;

/** Every movement of the call balance, and the automatic top-ups that failed or were skipped. */
export function BalanceHistory({ history: { data, error, reload } }: { history: Read<WalletHistory> }) {
  const { say, lang } = useI18n();
  const time = ({ created_at }: { created_at: string }) => formatPlatformDateTime(created_at, lang);
  const amount = ({ amount_cents }: WalletEntry) => <Ltr text={formatSignedUsdCents(amount_cents)} />;
  const columns: Column<WalletEntry>[] = [
    { id: 'when', label: say('When'), cell: time },
    { id: 'what', label: say('What'), cell: (entry) => walletEntryLabel(entry, say) },
    { id: 'amount', label: say('Amount'), num: true, cell: amount },
    {
      id: 'after',
      label: say('Balance after'),
      num: true,
      cell: ({ balance_after_cents }) => <Ltr text={formatUsdCents(balance_after_cents)} />,
    },
  ];
  const attempts = (data?.attempts ?? [])
    .map((attempt) => ({ at: time(attempt), line: autoTopUpAttemptLine(attempt, say) }))
    .filter(({ line }) => line)
    .slice(0, SHOWN_ATTEMPTS);
  return (
    <section className="vn-part">
      <h3>{say('Balance history')}</h3>
      {attempts.map(({ at, line }, index) => (
        <p key={index} className="ns-faint">
          {at} {line}
        </p>
      ))}
      {error !== undefined && (
        <ErrorLine
          text={say('Couldn’t load your balance history.')}
          onRetry={() => reload({ quiet: data !== undefined })}
        />
      )}
      {!data && error === undefined && <Placeholder />}
      {data && (
        <Table
          dense
          label={say('Balance history')}
          columns={columns}
          rows={data.entries}
          rowKey={(entry) => Object.values(entry).join()}
          empty={say('No movements yet.')}
          narrowRow={{
            title: (entry) => walletEntryLabel(entry, say),
            sub: (entry) => time(entry),
            trail: amount,
          }}
        />
      )}
    </section>
  );
}
