/** The mailbox for owners for whom no plan is large enough, shown as text. */
export { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

export const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';
