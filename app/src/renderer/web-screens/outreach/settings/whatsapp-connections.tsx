import { useMemo, useState } from 'react';
import { writingDirection } from '../../../../shared/languages.ts';
import { qv2 } from '../../../shared/qv2.ts';
import {
  ErrorLine,
  formatCount,
  HelpTip,
  Ltr,
  Placeholder,
  RefreshButton,
  ToneBadge,
} from '../../kit/index.ts';
import { WhatsAppAccountEditor } from '../../messages/whatsapp-account-editor.tsx';
import {
  groupNumbersByAccount,
  whatsAppAccounts,
  type WhatsAppNumber,
} from '../../messages/whatsapp-accounts.ts';
import { errorText } from '../../../screens/host/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { useAudience } from '../audience.ts';

/** The platform's page where the owner connects a WhatsApp account. The page opens in a window of its own. */
const CONNECT_PAGE = '/audiences/settings';

/** The business's WhatsApp numbers. Read again at each return from the window in which accounts are connected. */
export default function AccountWhatsAppConnections() {
  const { say, lang } = useI18n();
  const { toast } = useScreen();
  const { api, dashboard } = useAudience();
  const accounts = useMemo(() => whatsAppAccounts(api.request), [api]);
  const read = useRead('numbers', async () => {
    const numbers = await accounts.numbers();
    follow(numbers);
    return numbers;
  });
  const numbers = read.data ?? [];
  const groups = groupNumbersByAccount(numbers);
  const [isListShown, setListShown] = useState(true);

  /** The dashboard lists the same phone numbers as senders, so it is read again if they have changed. */
  function follow(now: WhatsAppNumber[]) {
    const names = (all: WhatsAppNumber[]) => JSON.stringify(all.map((one) => [one.id, one.account_alias]));
    if (!dashboard.data || names(dashboard.data.senders) !== names(now))
      void dashboard.reload({ quiet: true });
  }

  async function connect() {
    try {
      await qv2.openAuthed(CONNECT_PAGE);
    } catch (failure) {
      toast(errorText(failure), 'error');
    }
  }

  return (
    <>
      <div className="ns-row">
        <div className="aud-intro">
          <h2>{say('WhatsApp numbers')}</h2>
          {read.data && (
            <p className="muted">
              {numbers.length
                ? say('{numbers} numbers in {accounts} business accounts', {
                    numbers: formatCount(numbers.length, lang),
                    accounts: formatCount(groups.length, lang),
                  })
                : say('No WhatsApp numbers yet. Connect one so that customers can write to your agents.')}
            </p>
          )}
        </div>
        <HelpTip label={say('Which number can I connect?')}>
          {say(
            'Any number that can receive a call or a text message. A number that is in use in the WhatsApp app has to be moved first; Meta leads you through it.',
          )}
        </HelpTip>
        {!!numbers.length && (
          <button
            type="button"
            className="ghost"
            aria-expanded={isListShown}
            onClick={() => setListShown(!isListShown)}
          >
            {isListShown ? say('Hide numbers') : say('Show numbers')}
          </button>
        )}
        <RefreshButton onClick={() => read.reload({ quiet: true })} />
        <button type="button" className="primary" onClick={connect}>
          {numbers.length ? say('Add number') : say('Connect WhatsApp')}
        </button>
      </div>
      {read.error !== undefined && (
        <ErrorLine
          text={say('Couldn’t load your WhatsApp numbers.')}
          onRetry={() => read.reload({ quiet: true })}
        />
      )}
      {!read.data && read.error === undefined && <Placeholder />}
      {numbers.map(
        ({ id, phone, needsOwner, health }) =>
          needsOwner &&
          health && (
            <div key={id} className="aud-health" role="note" dir={writingDirection(health.language)}>
              <p>
                <strong>{health.title}</strong>
                {' · '}
                <bdi dir="ltr">{phone}</bdi>
              </p>
              <p className="aud-lines">{health.message}</p>
              {health.url && <a href={health.url}>{say('Open Meta')}</a>}
            </div>
          ),
      )}
      {groups.map(([account, own]) => (
        // hidden, not removed: the account's name may be half typed
        <section key={account} hidden={!isListShown} data-named-row="">
          <WhatsAppAccountEditor
            accounts={accounts}
            number={own[0]!}
            onChange={(now) => (read.put(now), follow(now))}
          />
          <ul className="panel-rows">
            {own.map(({ id, phone, needsOwner, canSend, agent }) => (
              <li key={id} className="ns-row aud-number">
                <span className="ns-grow ns-row">
                  <Ltr text={phone} namesRow />
                  <ToneBadge tone={needsOwner ? 'amber' : canSend ? 'green' : 'red'}>
                    {needsOwner ? say('Action needed') : canSend ? say('Connected') : say('Reconnect needed')}
                  </ToneBadge>
                </span>
                {agent ? (
                  <a href={`/agents?tab=team&agent=${encodeURIComponent(agent)}`}>{say('Open agent')}</a>
                ) : (
                  <span className="ns-faint">{say('No agent yet')}</span>
                )}
              </li>
            ))}
          </ul>
        </section>
      ))}
    </>
  );
}
