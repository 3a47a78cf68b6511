/** The email address for owners who need more than the largest plan. */
export { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

export const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';
