import { useI18n } from '../../runtime/index.ts';

export function Introduction() {
  const { say } = useI18n();
  return (
    <header className="voice-intro">
      <p className="ns-faint">{say('Beyond the conversation')}</p>
      <h2>{say('Connect the rest of your business')}</h2>
      <p className="muted">
        {say(
          'Knowledge before the call. Confirmed details during it. Follow-through in the tools you already use.',
        )}
      </p>
      <ol aria-label={say('How it works')}>
        {[say('Knowledge'), say('Call & confirmation'), say('Contacts'), say('Journeys & teams')].map(
          (stage) => (
            <li key={stage}>{stage}</li>
          ),
        )}
      </ol>
    </header>
  );
}
