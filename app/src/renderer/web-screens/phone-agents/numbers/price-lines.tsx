import { useI18n } from '../../runtime/index.ts';
import { offerPriceLines } from './offers.ts';
import type { NumberQuote } from './records.ts';

interface Props {
  quote?: NumberQuote;
  type: string;
  incrementSeconds?: number;
  /** Whether a phone number is about to be bought. */
  buying?: boolean;
}

/** What a type of phone number and its calls cost in the country of the quote. */
export function PriceLines({ quote, type, incrementSeconds, buying }: Props) {
  const speech = useI18n();
  if (!quote) return null;
  const offer = quote.numbers.find((one) => one.type === type);
  const lines = offerPriceLines({ offer, outgoing: quote.outgoing_calls, incrementSeconds, buying }, speech);
  if (!lines.length) return null;
  return (
    <ul className="voice-points" aria-label={speech.say('Prices')}>
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}
