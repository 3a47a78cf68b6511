import { useRef, useState } from 'react';
import { Ltr, Options, Placeholder, RefreshButton, SearchInput, Table, UserText } from '../../kit/index.ts';
import { useI18n, useWhileShown } from '../../runtime/index.ts';
import { campaignsApi } from './campaigns-api.ts';
import { workspaceErrorText } from './errors.ts';
import { contactStates, outcomeLabel } from './labels.ts';
import type { CampaignContact, CampaignOutcome } from './records.ts';

const READ_AFTER_MS = 250;
const MOST_CONTACTS = 100;

/** The people of one campaign who match a filter. If a read fails, those already shown stay. */
export function useContacts(id: string) {
  const speech = useI18n();
  const [filter, setFilter] = useState({ status: '', q: '' });
  const [rows, setRows] = useState<CampaignContact[]>();
  const [error, setError] = useState('');
  const read = useRef(async () => {});

  useWhileShown(
    ({ later, newest, onLeave }) => {
      const begin = newest();
      read.current = async () => {
        const isWanted = begin();
        try {
          const found = await campaignsApi.contacts(id, { ...filter, limit: MOST_CONTACTS });
          if (!isWanted()) return;
          setRows(found);
          setError('');
        } catch (failure) {
          if (isWanted()) setError(workspaceErrorText(failure, speech));
        }
      };
      later(READ_AFTER_MS, () => read.current());
      onLeave(() => void (read.current = async () => {}));
    },
    [id, filter],
  );
  return { rows, error, filter, setFilter, reload: () => read.current() };
}

interface Props {
  contacts: ReturnType<typeof useContacts>;
  /** The outcomes that this campaign defines. */
  outcomes: CampaignOutcome[];
}

export function ContactsPanel({ contacts: { rows, error, filter, setFilter, reload }, outcomes }: Props) {
  const speech = useI18n();
  const { say } = speech;
  const states = contactStates(speech);
  return (
    <section className="vc-part" aria-label={say('Contacts')}>
      <h3>{say('Contacts')}</h3>
      <div className="web-toolbar">
        <select
          aria-label={say('Filter by state')}
          value={filter.status}
          onChange={({ target }) => setFilter({ ...filter, status: target.value })}
        >
          <option value="">{say('All states')}</option>
          <Options of={Object.entries(states)} />
        </select>
        <SearchInput
          label={say('Search')}
          placeholder={say('Name or phone')}
          value={filter.q}
          onChange={(text) => setFilter({ ...filter, q: text })}
        />
        <RefreshButton onClick={reload} />
      </div>
      {rows ? (
        <Table
          dense
          label={say('Contacts')}
          rows={rows}
          empty={say('No contacts to show. Add a list to start.')}
          columns={[
            { id: 'name', label: say('Name'), cell: ({ name }) => <UserText text={name} /> },
            { id: 'phone', label: say('Phone'), cell: ({ phone }) => <Ltr text={phone} /> },
            {
              id: 'state',
              label: say('State'),
              cell: ({ status }) => <span className="vc-state">{states[status] ?? status}</span>,
            },
            { id: 'attempts', label: say('Attempts'), num: true, cell: ({ attempts }) => attempts },
            {
              id: 'outcome',
              label: say('Outcome'),
              cell: ({ outcome }) => outcome && outcomeLabel(outcome, outcomes, say),
            },
            { id: 'summary', label: say('Summary'), cell: ({ summary }) => <UserText text={summary} /> },
          ]}
        />
      ) : (
        !error && <Placeholder />
      )}
    </section>
  );
}
