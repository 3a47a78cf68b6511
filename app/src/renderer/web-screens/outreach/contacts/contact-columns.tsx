// Columns of the contact table. Their ids are the names by which the platform sorts.
import {
  formatCount,
  formatDateOrDash,
  Ltr,
  UserText,
  relativeAge,
  statusLabel,
  statusTone,
  ToneBadge,
  type Column,
} from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { sourceWord, type Translate } from '../words.ts';
import { nameOf, type AudienceContact, type Counted } from '../records.ts';

/** `open` shows the contact's profile with one kind of activity. */
export function contactColumns(
  speech: Speech,
  tx: Translate,
  open: (contact: AudienceContact, kind: string) => void,
): Column<AudienceContact>[] {
  const { say, lang } = speech;

  const count = (id: Counted, label: string, defaultHidden = false): Column<AudienceContact> => ({
    id,
    label,
    num: true,
    sortable: true,
    defaultHidden,
    cell: (contact) => (
      <button
        type="button"
        className="web-link"
        aria-label={`${label}: ${contact.counts[id]}`}
        onClick={() => open(contact, id)}
      >
        {formatCount(contact.counts[id], lang)}
      </button>
    ),
  });
  const latest = (of: Counted, label: string): Column<AudienceContact> => ({
    id: `last_${of}`,
    label,
    sortable: true,
    defaultHidden: true,
    cell: (contact) => (
      <button type="button" className="web-link" onClick={() => open(contact, of)}>
        {formatDateOrDash(contact.latest[of], lang, { time: true })}
      </button>
    ),
  });

  return [
    {
      id: 'name',
      label: tx('table.name'),
      sortable: true,
      cell: (contact) => <UserText text={nameOf(contact) || '—'} />,
    },
    {
      id: 'email',
      label: tx('table.email'),
      sortable: true,
      cell: ({ email }) => <Ltr text={email || '—'} />,
    },
    {
      id: 'phone',
      label: tx('table.whatsapp'),
      sortable: true,
      cell: ({ phone }) => <Ltr text={phone || '—'} />,
    },
    {
      id: 'created',
      label: say('In audience since'),
      sortable: true,
      cell: (contact) => (
        <button type="button" className="web-link aud-two-lines" onClick={() => open(contact, 'joined')}>
          <span>{formatDateOrDash(contact.created_at, lang)}</span>
          <span className="ns-faint">{relativeAge(contact.created_at, lang)}</span>
        </button>
      ),
    },
    count('sent', tx('table.sent')),
    count('delivered', tx('table.delivered')),
    count('replies', say('Replies')),
    count('opened', say('Observed email opens'), true),
    count('clicked', say('Observed clicks'), true),
    count('read', say('Read receipts'), true),
    count('failed', say('Failed sends'), true),
    latest('sent', say('Last sent')),
    latest('delivered', say('Last delivered')),
    latest('read', say('Last read receipt')),
    latest('opened', say('Last observed open')),
    latest('clicked', say('Last observed click')),
    {
      id: 'source',
      label: say('Source'),
      defaultHidden: true,
      cell: ({ source_type }) => sourceWord(source_type, say) ?? (source_type || '—'),
    },
    { id: 'language', label: say('Language'), defaultHidden: true, cell: ({ locale }) => locale || '—' },
    {
      id: 'lists',
      label: tx('table.lists'),
      sortable: true,
      cell: (contact) => (
        <button
          type="button"
          className="web-link aud-two-lines"
          data-tip={contact.list_names.join('\n') || undefined}
          onClick={() => open(contact, 'lists')}
        >
          <span>{formatCount(contact.lists_count, lang)}</span>
          <span className="ns-faint" dir="auto">
            {contact.list_names.join(' · ')}
          </span>
        </button>
      ),
    },
    {
      id: 'status',
      label: tx('table.status'),
      sortable: true,
      cell: ({ status }) => <ToneBadge tone={statusTone(status)}>{statusLabel(status, speech)}</ToneBadge>,
    },
  ];
}
