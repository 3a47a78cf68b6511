import { useI18n } from '../../runtime/index.ts';
import { formatUsdCents } from './money.ts';
import { offerName, regionName, unavailableReasonText, type CountryOffers } from './offers.ts';
import type { NumberOffer } from './records.ts';

export const isSameOffer = (one: NumberOffer | undefined, other: NumberOffer) =>
  one?.country === other.country && one.type === other.type;

interface Props {
  group: CountryOffers;
  chosen?: NumberOffer;
  onChoose(offer: NumberOffer): void;
}

/** The types of phone number in one country: first those that can be bought, then the others with the reason. */
export function CountryChoices({ group, chosen, onChoose }: Props) {
  const speech = useI18n();
  const { say, lang } = speech;
  if (!group.purchasable.length)
    return (
      <p className="vn-none">
        <span>{`${regionName(group.country, lang)} · ${say('Not available yet')}`}</span>
        <small className="muted">{unavailableReasonText(group.reason, say)}</small>
      </p>
    );
  return (
    <>
      {group.purchasable.map((offer) => (
        <label key={offer.type} className="vn-pick">
          <input
            type="radio"
            name="vn-offer"
            checked={isSameOffer(chosen, offer)}
            onChange={() => onChoose(offer)}
          />
          <span className="ns-grow">{offerName(offer, speech)}</span>
          <span className="muted">{say('{0} a month', [formatUsdCents(offer.monthly_cents)])}</span>
        </label>
      ))}
      {group.unavailable.map((offer) => (
        <p key={offer.type} className="vn-none">
          <span>{offerName(offer, speech)}</span>
          <small className="muted">{unavailableReasonText(offer.reason, say)}</small>
        </p>
      ))}
    </>
  );
}
