import { parsePhoneNumberFromString, type CountryCode } from 'libphonenumber-js/max';

const neverCalled = ['PREMIUM_RATE', 'SHARED_COST', 'PERSONAL_NUMBER', 'UAN', 'PAGER', 'VOICEMAIL'];
/** Emergency and service numbers have at most this many digits. */
const LONGEST_SHORT_NUMBER = 5;

/** The number in its international form, or the reason why it can't be called. */
export function readPhone(text: string, country = 'IL'): { phone: string } | { reason: string } {
  const digits = text.replace(/\D/g, '');
  if (digits && digits.length <= LONGEST_SHORT_NUMBER) return { reason: 'blocked_destination_short' };
  const number = parsePhoneNumberFromString(text, country as CountryCode);
  if (number?.isNonGeographic()) return { reason: 'blocked_destination_non_geographic' };
  if (!number?.isValid()) return { reason: 'invalid_phone' };
  const type = number.getType() ?? '';
  if (neverCalled.includes(type)) return { reason: `blocked_destination_${type.toLowerCase()}` };
  return { phone: number.number };
}
