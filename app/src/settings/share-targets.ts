/** Where an invitation can be shared. The services' addresses are settings of the build: no page can name another. */
import { asText } from '../foundation/outside-values.ts';

const SERVICES = {
  whatsapp: 'https://api.whatsapp.com',
  linkedin: 'https://www.linkedin.com',
  x: 'https://x.com',
};

export interface Share {
  text: string;
  link: string;
  subject?: string;
}

/** Nothing for an unknown target, or a link that isn't https. */
export function shareAddress(target: string, { text, link, subject }: Share): string | undefined {
  if (!asText(link).startsWith('https://')) return undefined;
  const message = encodeURIComponent(`${asText(text)} ${link}`.trim());
  switch (target) {
    case 'whatsapp':
      return `${SERVICES.whatsapp}/send?text=${message}`;
    case 'email':
      return `mailto:?subject=${encodeURIComponent(asText(subject))}&body=${message}`;
    case 'linkedin':
      return `${SERVICES.linkedin}/sharing/share-offsite/?url=${encodeURIComponent(link)}`;
    case 'x':
      return `${SERVICES.x}/intent/post?text=${message}`;
    default:
      return undefined;
  }
}
