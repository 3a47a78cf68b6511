import { useState } from 'react';
import { ErrorLine, Field, Options, Placeholder } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { groupOffersByCountry, numberTypeLabel, regionName, unavailableReasonText } from './offers.ts';
import { PriceLines } from './price-lines.tsx';
import type { NumberQuote } from './records.ts';
import { phoneNumbers } from './routes.ts';

/** What calls and phone numbers cost, by country. */
export function PricesSection({ incrementSeconds }: { incrementSeconds?: number }) {
  const { say, lang } = useI18n();
  const read = useRead('offers', phoneNumbers.offers);
  const [chosen, setChosen] = useState<{ country?: string; type?: string }>({});
  const offers = read.data ?? [];
  const first = offers.find(({ purchasable }) => purchasable) ?? offers[0];
  const country = chosen.country ?? first?.country ?? '';
  const quote = useRead(`quote ${country}`, async () => (country ? phoneNumbers.quote(country) : undefined));
  const priced = pricedTypes(quote.data);
  const type = chosen.type ?? first?.type ?? '';
  const shownType = priced.includes(type) ? type : priced[0];

  const failed = [read, quote].find(({ data, error }) => error !== undefined && data === undefined);
  return (
    <section className="vn-part">
      <h3>{say('Prices')}</h3>
      <p className="ns-faint">
        {say(
          'Calls are charged by the actual minutes, at the rate shown here. Numbers are charged once a month. Everything comes from the call balance.',
        )}
      </p>
      {offers.length > 0 && (
        <div className="web-grid">
          <Field label={say('Country')}>
            <select
              value={country}
              onChange={({ target }) => setChosen({ ...chosen, country: target.value })}
            >
              <Options
                of={[...new Set(offers.map((offer) => offer.country))].map((code) => [
                  code,
                  regionName(code, lang),
                ])}
              />
            </select>
          </Field>
          {priced.length > 1 && (
            <Field label={say('Number type')}>
              <select
                value={shownType}
                onChange={({ target }) => setChosen({ ...chosen, type: target.value })}
              >
                <Options of={priced.map((one) => [one, numberTypeLabel(one, say)])} />
              </select>
            </Field>
          )}
        </div>
      )}
      {failed ? (
        <ErrorLine text={say('Prices did not load right now.')} onRetry={() => failed.reload()} />
      ) : quote.data && !shownType ? (
        <p>
          {`${regionName(country, lang)}: `}
          {unavailableReasonText(groupOffersByCountry(quote.data.numbers)[0]?.reason ?? '', say)}
        </p>
      ) : quote.data ? (
        <PriceLines quote={quote.data} type={shownType!} incrementSeconds={incrementSeconds} />
      ) : (
        (country || !read.data) && <Placeholder rows={1} />
      )}
    </section>
  );
}

/** The types of phone number that can be bought and have a price. */
const pricedTypes = (quote?: NumberQuote) =>
  (quote?.numbers ?? [])
    .filter(({ purchasable, monthly_cents }) => purchasable && monthly_cents)
    .map(({ type }) => type);
