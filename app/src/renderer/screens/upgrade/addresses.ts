/** Shown as text where no plan is large enough. */
export { SUPPORT_MAILBOX } from '../../../shared/platform-site.ts';

export const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';
