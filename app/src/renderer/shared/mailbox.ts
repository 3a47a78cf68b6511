/** Whether a text can be an email address: one "@" with a dot after it. Blanks around it are ignored. */
export const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim());

/** An email address for comparing: Google ignores dots and anything after "+". Empty if the text is no address. */
export function canonicalMailbox(value: string): string {
  const address = value.trim().toLowerCase();
  const [local, domain, ...more] = address.split('@');
  if (!local || !domain || more.length || /\s/.test(address)) return '';
  if (!domain.includes('.') || domain.startsWith('.') || domain.endsWith('.')) return '';
  if (!['gmail.com', 'googlemail.com'].includes(domain)) return address;
  const mailbox = local.replace(/\+.*/, '').replaceAll('.', '');
  return mailbox && `${mailbox}@gmail.com`;
}

export function isSameMailbox(one: string, other: string): boolean {
  const address = canonicalMailbox(one);
  return !!address && address === canonicalMailbox(other);
}
