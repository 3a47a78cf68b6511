import { useState } from 'react';
import { joined } from '../../../words/figures.ts';
import { searchable } from '../../../words/searchable.ts';
import { Field, TextInput } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { TickList } from '../tick-list.tsx';
import type { Named } from './records.ts';

const MOST_APPS = 4;
const AT_ONCE = 12;

interface AppChoiceProps {
  apps: Named[];
  chosen: string[];
  onChange(chosen: string[]): void;
}

/** Chooses among the account's apps. There may be hundreds: the chosen ones stay in sight, the others are searched. */
export function AppChoice({ apps, chosen, onChange }: AppChoiceProps) {
  const { say } = useI18n();
  const [search, setSearch] = useState('');
  const [most, setMost] = useState(AT_ONCE);
  const isChosen = ({ id }: Named) => chosen.includes(id);
  const wanted = searchable(search.trim());
  const matches = apps.filter((app) => !isChosen(app) && searchable(app.name).includes(wanted));
  const shown = [...apps.filter(isChosen), ...matches.slice(0, most)];

  if (!apps.length)
    return (
      <p className="muted">
        {say(
          'No apps in this account yet. You can design conversations and collect leads without another connection.',
        )}
      </p>
    );
  return (
    <>
      <Field label={say('Find an app by name')}>
        <TextInput
          data-passing=""
          value={search}
          placeholder={say('Which app do you want to connect?')}
          onChange={(text) => {
            setSearch(text);
            setMost(AT_ONCE);
          }}
        />
      </Field>
      <TickList legend={say('Apps')} options={shown} chosen={chosen} most={MOST_APPS} onChange={onChange} />
      <p className="ns-faint" role="status">
        {joined(
          say('{0} of 4 apps selected', [chosen.length]),
          !!search.trim() && !shown.length && say('No matching apps'),
        )}
      </p>
      {matches.length > most && (
        <button type="button" onClick={() => setMost(most + AT_ONCE)}>
          {say('Show more apps')}
        </button>
      )}
    </>
  );
}
