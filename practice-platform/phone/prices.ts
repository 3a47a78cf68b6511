// Prices of calls and numbers on the practice platform in whole US cents, and the countries where it sells numbers.

/** Charged once for each outgoing call, to detect voicemail. */
const VOICEMAIL_CENTS = 1;

interface NumberKind {
  /** Cents per month. */
  price?: number;
  /** Why such numbers can't be bought. */
  reason?: string;
  /**
   * Numbers that can be bought start with this and have two more digits. Where possible, no real phone has them.
   */
  free?: string;
}

interface Country {
  code: string;
  prefix: string;
  /** Cents for each started minute of a call to this country. */
  minute: number;
  place: [locality: string, region: string];
  numbers: Record<string, NumberKind>;
}

const notSold = { reason: 'type_not_sold_in_country' };
const needsPapers = { reason: 'regulatory_bundle_required' };

export const countries: Country[] = [
  {
    ...{ code: 'US', prefix: '+1', minute: 2, place: ['New York', 'NY'] },
    numbers: {
      local: { price: 200, free: '+121255501' },
      toll_free: { price: 350, free: '+180055501' },
      mobile: notSold,
    },
  },
  {
    ...{ code: 'GB', prefix: '+44', minute: 4, place: ['London', ''] },
    numbers: {
      local: { price: 250, free: '+4420794601' },
      mobile: needsPapers,
      toll_free: { reason: 'price_unavailable' },
    },
  },
  {
    ...{ code: 'IL', prefix: '+972', minute: 9, place: ['Jerusalem', ''] },
    numbers: { local: { price: 450, free: '+972255501' }, mobile: { price: 1250, free: '+9725555501' } },
  },
  {
    ...{ code: 'DE', prefix: '+49', minute: 5, place: ['Berlin', ''] },
    numbers: { local: needsPapers, mobile: { reason: 'country_not_offered' } },
  },
  {
    ...{ code: 'FR', prefix: '+33', minute: 5, place: ['Paris', ''] },
    numbers: { local: { reason: 'regulatory_check_failed' }, toll_free: notSold },
  },
  {
    ...{ code: 'AU', prefix: '+61', minute: 6, place: ['Sydney', ''] },
    numbers: { local: { reason: 'price_unavailable' } },
  },
  {
    ...{ code: 'JP', prefix: '+81', minute: 14, place: ['Tokyo', ''] },
    numbers: { local: { reason: 'country_not_offered' } },
  },
];

export const countryOf = (code: string) => countries.find((one) => one.code === code);

export const offersOf = ({ code, numbers }: Country) =>
  Object.entries(numbers).map(([type, { price, reason }]) => ({
    ...{ country: code, type, purchasable: !!price },
    ...(price ? { monthly_cents: price } : { reason }),
  }));

/** The numbers for sale that match `contains`, in which "*" stands for any digit. */
export function freeNumbers(country: string, type: string, contains: string): string[] {
  const start = countryOf(country)?.numbers[type]?.free;
  if (!start) return [];
  const wanted = new RegExp(contains.replace(/[^\d*]/g, '').replaceAll('*', '\\d'));
  return Array.from({ length: 100 }, (_, at) => start + String(at).padStart(2, '0')).filter((number) =>
    wanted.test(number),
  );
}

/** Price of calls to a number of this type. For Britain an upper limit, as if the exact rate were unknown. */
export const incomingRate = (country: string, type: string) => ({
  rate_cents_per_minute: type === 'toll_free' ? 4 : 1,
  route_source: country === 'GB' ? 'reference' : 'exact',
});

const rates = countries.map(({ minute }) => minute);
export const outgoingRates = {
  lowest: {
    rate_cents_per_minute: Math.min(...rates),
    per_call_cents: VOICEMAIL_CENTS,
    route_source: 'exact',
  },
  highest: { rate_cents_per_minute: Math.max(...rates) },
};

/** Price of a call to this number. */
export const rateOf = (phone: string) => ({
  rate_cents_per_minute:
    countries.find(({ prefix }) => phone.startsWith(prefix))?.minute ?? Math.max(...rates),
  per_call_cents: VOICEMAIL_CENTS,
});

/** Every started minute is charged. A call that nobody answers costs only the fee for detecting voicemail. */
export function callCost(phone: string, seconds: number): number {
  const { rate_cents_per_minute, per_call_cents } = rateOf(phone);
  return per_call_cents + Math.ceil(seconds / 60) * rate_cents_per_minute;
}
