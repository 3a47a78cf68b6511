/** Only the last four digits of a number; a short one is shown whole. */
export function maskPhone(phone: string): string {
  const digits = phone.replace(/\D/g, '');
  return digits.length > 4 ? `••••${digits.slice(-4)}` : digits;
}
