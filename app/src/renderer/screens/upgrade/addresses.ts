/** Shown as text, where a plan isn't enough. */
export const SUPPORT_MAILBOX = 'support@zevovozo.example';

export const WHATSAPP_PRICING = 'https://business.whatsapp.com/products/platform-pricing';
