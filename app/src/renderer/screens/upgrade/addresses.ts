/** Shown as text, where a plan isn't enough. */
export { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

export const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';
