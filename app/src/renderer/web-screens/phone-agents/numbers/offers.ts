// Describes phone numbers that can be bought, and the prices of phone numbers and calls.
import { isolate } from '../../../words/isolate.ts';
import type { Speech } from '../../runtime/index.ts';
import { formatRateCents, formatUsdCents } from './money.ts';
import type { CallRate, NumberOffer, OutgoingRates } from './records.ts';

type Say = Speech['say'];

/** The name of a country: "US" is "United States". An unknown code is returned as it is. */
export function regionName(code: string, lang: string): string {
  const region = code.toUpperCase();
  try {
    return new Intl.DisplayNames([lang], { type: 'region' }).of(region) ?? region;
  } catch {
    return region; // not a region's code
  }
}

export function numberTypeLabel(type: string, say: Say): string {
  const labels: Record<string, string> = {
    local: say('Local'),
    mobile: say('Mobile'),
    toll_free: say('Toll-free'),
  };
  return labels[type] ?? type;
}

/** The name of an offer, such as "United States · Local". */
export const offerName = ({ country, type }: Pick<NumberOffer, 'country' | 'type'>, { say, lang }: Speech) =>
  `${regionName(country, lang)} · ${numberTypeLabel(type, say)}`;

const notSoldHere = 'type_not_sold_in_country';

/** Why a phone number can't be bought, with the most important reason first. */
const unavailableReasons = (say: Say): Record<string, string> => ({
  regulatory_bundle_required: say(
    'Numbers here need a regulatory approval with identity and address documents. It is not in place yet, so they cannot be bought for now.',
  ),
  regulatory_check_failed: say(
    'The regulatory check did not go through right now. Try again in a few minutes.',
  ),
  price_unavailable: say('The price could not be read right now. Try again in a few minutes.'),
  country_not_offered: say('Not offered in this country right now.'),
  [notSoldHere]: say('This type of number is not sold in this country.'),
});

const weights = Object.keys(unavailableReasons((text) => text));
const weightOf = ({ reason }: NumberOffer) =>
  weights.includes(reason) ? weights.indexOf(reason) : weights.length;

/** Says why a phone number can't be bought; undefined if `reason` is a code for something else. */
export const knownUnavailableReason = (reason: string, say: Say): string | undefined =>
  weights.includes(reason) ? unavailableReasons(say)[reason] : undefined;

export const unavailableReasonText = (reason: string, say: Say) =>
  knownUnavailableReason(reason, say) ?? say('Not available right now.');

export interface CountryOffers {
  country: string;
  purchasable: NumberOffer[];
  unavailable: NumberOffer[];
  /** Why no phone number can be bought in this country; empty if one can be bought. */
  reason: string;
}

/** Groups the offers by country. Countries stay in the order in which they first occur. */
export function groupOffersByCountry(offers: NumberOffer[]): CountryOffers[] {
  const countries = new Set(offers.map(({ country }) => country).filter(Boolean));
  return [...countries].map((country) => {
    const own = offers.filter((offer) => offer.country === country);
    const purchasable = own.filter((offer) => offer.purchasable);
    if (!purchasable.length) {
      const [weightiest] = own.toSorted((one, other) => weightOf(one) - weightOf(other));
      return { country, purchasable, unavailable: [], reason: weightiest?.reason || 'country_not_offered' };
    }
    const unavailable = own.filter((offer) => !offer.purchasable && offer.reason !== notSoldHere);
    return { country, purchasable, unavailable, reason: '' };
  });
}

export const buyConfirmText = (number: string, monthlyCents: number, say: Say) => ({
  title: say('Buy {0}?', [isolate(number)]),
  message: say('{0} is charged from your call balance now, then every month until you release it.', [
    formatUsdCents(monthlyCents),
  ]),
});

interface Prices {
  offer?: NumberOffer;
  outgoing?: OutgoingRates;
  /** Calls are charged for every interval of this length that was started. */
  incrementSeconds?: number;
  /** Whether a phone number is about to be bought. */
  buying?: boolean;
}

/** The prices of a phone number and its calls, one line each. */
export function offerPriceLines(
  { offer, outgoing, incrementSeconds = 60, buying = false }: Prices,
  speech: Speech,
): string[] {
  const { say } = speech;
  const incoming = offer?.incoming_calls;
  const callLines = [...incomingLine(incoming, say), ...outgoingLine(outgoing, say)];
  const isReference = [incoming, outgoing?.lowest].some((rate) => rate?.route_source === 'reference');
  return [
    ...(offer?.monthly_cents ? [monthlyLine(offer.type, offer.monthly_cents, buying, speech)] : []),
    ...callLines,
    ...(callLines.length ? [incrementLine(incrementSeconds, say)] : []),
    ...(isReference
      ? [say('The phone provider’s exact rate could not be read right now, so an upper rate is shown.')]
      : []),
  ];
}

function monthlyLine(type: string, cents: number, buying: boolean, { say, lang }: Speech) {
  const price = formatUsdCents(cents);
  if (buying)
    return say(
      'The number: {0} a month from your call balance. The first month is charged now, then once a month on the renewal day.',
      [price],
    );
  const label = numberTypeLabel(type, say);
  return say('A {0} number: {1} a month, from your call balance.', [
    lang === 'en' ? label.toLowerCase() : label,
    price,
  ]);
}

function incomingLine(rate: CallRate | undefined, say: Say) {
  const cents = rate?.rate_cents_per_minute;
  if (cents === undefined) return [];
  return [
    say('Calls to it: up to {0} a minute, charged only for the minutes each call lasted.', [
      formatRateCents(cents),
    ]),
  ];
}

function outgoingLine({ lowest, highest }: OutgoingRates = {}, say: Say) {
  const [low, high] = [lowest?.rate_cents_per_minute, highest?.rate_cents_per_minute];
  const from = low ?? high;
  if (from === undefined) return [];
  const [least, most] = [formatRateCents(from), formatRateCents(high ?? from)];
  const rate =
    least === most
      ? say('Calls from it: up to {0} a minute, by the actual minutes.', [least])
      : say('Calls from it: {0} to {1} a minute, by the country called and the actual minutes.', [
          least,
          most,
        ]);
  const fee = lowest?.per_call_cents ?? 0;
  if (fee <= 0) return [rate];
  return [rate, say('Plus {0} per outgoing call, for voicemail detection.', [formatRateCents(fee)])];
}

function incrementLine(incrementSeconds: number, say: Say) {
  const seconds = Math.max(1, incrementSeconds);
  return seconds === 60
    ? say('Every started minute counts as a minute.')
    : say('Charged per started {0} seconds.', [seconds]);
}
