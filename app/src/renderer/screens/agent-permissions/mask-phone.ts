/** Shows only the last four digits; a number of four digits or fewer is shown whole. */
export function maskPhone(phone: string): string {
  const digits = phone.replace(/\D/g, '');
  return digits.length > 4 ? `••••${digits.slice(-4)}` : digits;
}
