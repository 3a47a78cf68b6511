import { memo, type ReactNode } from 'react';
import { joined } from '../../../words/figures.ts';
import { serverDate } from '../../../shared/platform-time.ts';
import { UserText } from '../../kit/index.ts';
import { dateFormatter } from '../../runtime/formatters.ts';
import { useI18n } from '../../runtime/index.ts';
import type { LiveCallTurn } from './records.ts';

/** A time as the time of day in this computer's time zone. Empty if it isn't a valid time. */
export function timeOfDay(time: string, lang: string): string {
  const date = serverDate(time);
  return Number.isNaN(date.getTime()) ? '' : dateFormatter(lang, { timeStyle: 'medium' }).format(date);
}

interface Props {
  greeting: string;
  turns: LiveCallTurn[];
}

export function Conversation({ greeting, turns }: Props) {
  const { say } = useI18n();
  return (
    <>
      <p className="ns-faint">
        {say(
          'The transcript updates after each processed turn. Prepared text is not proof every word was played.',
        )}
      </p>
      <Message by={say('Agent greeting')} text={greeting} />
      {turns.map((turn) => (
        <TurnWords key={turn.version} turn={turn} />
      ))}
    </>
  );
}

const TurnWords = memo(function TurnWords({ turn }: { turn: LiveCallTurn }) {
  const { say, lang } = useI18n();
  return (
    <>
      <Message isCaller by={joined(say('Caller'), timeOfDay(turn.created_at, lang))} text={turn.input} />
      <Message by={say('Agent response')} text={turn.speech} />
    </>
  );
});

const Message = ({ by, text, isCaller }: { by: ReactNode; text: string; isCaller?: boolean }) => (
  <div className={isCaller ? 'lc-message lc-caller' : 'lc-message'}>
    <small className="muted">{by}</small>
    <p className={isCaller ? 'voice-said own' : 'voice-said'}>
      <UserText text={text} />
    </p>
  </div>
);
