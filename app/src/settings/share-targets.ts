/** Builds the addresses that open a share dialog or a message in another service. Pages can't name other services. */
import { textOrJson } from '../foundation/outside-values.ts';
import type { WrittenMessage } from '../shared/records/basics.ts';

const SERVICES = {
  whatsapp: 'https://api.whatsapp.com',
  linkedin: 'https://www.linkedin.com',
  x: 'https://x.com',
};

const whatsAppAddress = (encodedText: string) => `${SERVICES.whatsapp}/send?text=${encodedText}`;

interface Share {
  text: string;
  link: string;
  subject?: string;
}

/** The address that shares a link in another service. Undefined for an unknown target or a link that isn't https. */
export function shareAddress(target: string, { text, link, subject }: Share): string | undefined {
  if (!textOrJson(link).startsWith('https://')) return undefined;
  const message = encodeURIComponent(`${textOrJson(text)} ${link}`.trim());
  switch (target) {
    case 'whatsapp':
      return whatsAppAddress(message);
    case 'email':
      return `mailto:?subject=${encodeURIComponent(textOrJson(subject))}&body=${message}`;
    case 'linkedin':
      return `${SERVICES.linkedin}/sharing/share-offsite/?url=${encodeURIComponent(link)}`;
    case 'x':
      return `${SERVICES.x}/intent/post?text=${message}`;
    default:
      return undefined;
  }
}

/** The address that opens a prepared message. Undefined for a service that can't open one. */
export function messageAddress(target: string, { to, subject, body }: WrittenMessage): string | undefined {
  const text = encodeURIComponent(textOrJson(body));
  if (target === 'whatsapp') return whatsAppAddress(text);
  if (target !== 'email') return undefined;
  const address = encodeURIComponent(textOrJson(to)).replaceAll('%40', '@');
  return `mailto:${address}?subject=${encodeURIComponent(textOrJson(subject))}&body=${text}`;
}
