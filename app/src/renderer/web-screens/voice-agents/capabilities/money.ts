const MOST = 100_000_000;

/** "10.05" and "10,05" are 1005 hundredths. Nothing for what isn't an amount from 0.01 to a million. */
export function parseMoneyMinor(text: string): number | undefined {
  const [, units, hundredths = ''] = /^(\d+)(?:[.,](\d{0,2}))?$/.exec(text) ?? [];
  if (!units) return undefined;
  const minor = Number(units) * 100 + Number(hundredths.padEnd(2, '0'));
  return minor >= 1 && minor <= MOST ? minor : undefined;
}

/** 1050 hundredths are "10.5". */
export const moneyText = (minor: number) => String(minor / 100);
