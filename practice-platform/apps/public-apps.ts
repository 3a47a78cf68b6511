// Apps that their makers show in the gallery.
import { timeIn } from '../server/routes.ts';
import type { App } from './app-store.ts';

export interface PublicApp extends App {
  slug: string;
  gallery_category?: string;
  gallery_summary?: string;
  gallery_url?: string;
  remix_count: number;
  remixable: boolean;
}

const app = (slug: string, hoursAgo: number, more: Partial<PublicApp>): PublicApp => ({
  id: `public-${slug}`,
  slug,
  published: true,
  thumbnail: true,
  updated_date: timeIn(-hoursAgo),
  remix_count: 0,
  remixable: true,
  ...more,
});

export const readyPublicApps = (): PublicApp[] => [
  app('table-for-two', 0.3, {
    name: 'Table for Two',
    gallery_category: 'Booking',
    tagline: 'Reservations for small restaurants.',
    gallery_summary:
      'Guests pick a table and a time, get a reminder, and join the waitlist when you’re full.',
    look: { page: 'calendar', color: 0xc2410c },
    remix_count: 128,
  }),
  app('lead-lane', 3, {
    name: 'Lead Lane',
    gallery_category: 'CRM',
    tagline: 'Move every lead from first call to signed quote on one board.',
    look: { page: 'board', color: 0x4f46e5 },
    gallery_url: '/gallery/featured/lead-lane',
    remix_count: 342,
  }),
  app('farm-box', 9, {
    name: 'Farm Box',
    gallery_category: 'Store',
    tagline: 'Weekly vegetable boxes with subscriptions and delivery days.',
    look: { page: 'shop', color: 0x3f7d3a },
    remix_count: 57,
  }),
  app('tor-li', 26, {
    name: 'תור לי',
    gallery_category: 'תורים',
    tagline: 'קביעת תורים למספרות ולקליניקות, עם תזכורת בוואטסאפ יום לפני.',
    look: { page: 'calendar', color: 0xbe185d },
    remix_count: 89,
  }),
  app('cash-compass', 52, {
    name: 'Cash Compass',
    gallery_category: 'Finance',
    tagline: 'See what comes in, what goes out, and how the next 90 days look.',
    look: { page: 'figures', color: 0x0f766e },
    remix_count: 1204,
  }),
  app('studio-roll', 75, {
    name: 'Studio Roll',
    gallery_category: 'Fitness',
    description: 'Members, punch cards and class attendance for yoga and Pilates studios.',
    look: { page: 'list', color: 0x7e22ce },
    remix_count: 1,
  }),
  app('fix-it-desk', 120, {
    name: 'Fix-It Desk',
    gallery_category: 'Service',
    tagline: 'Repair tickets with photos, parts and a status page for the customer.',
    look: { page: 'board', color: 0x0369a1 },
    published: false,
    preview_url: '/apps/public-fix-it-desk/preview',
  }),
  app('clay-and-kiln', 200, {
    name: 'Clay & Kiln',
    gallery_category: 'Store',
    tagline: 'A shop for one-of-a-kind ceramics, with workshops to book.',
    look: { page: 'shop', color: 0x9a5b34 },
    remixable: false,
  }),
  app('vaad-bait', 310, {
    name: 'ועד הבית',
    gallery_category: 'ניהול',
    tagline: 'גבייה, תקלות והודעות לדיירים במקום אחד.',
    look: { page: 'list', color: 0x1d4ed8 },
    remix_count: 23,
  }),
  // claims to have a screenshot, which is missing
  app('stock-take', 500, {
    name: 'Stock Take',
    gallery_category: 'Inventory',
    tagline: 'Count the shelves from your phone and reorder what’s running low.',
    remix_count: 12,
  }),
  // this app has no address
  app('donor-wall', 900, {
    name: 'Donor Wall, the fundraising tracker for schools and neighborhood clubs',
    gallery_category: 'Community',
    tagline: 'Pledges, receipts and a live progress page for your campaign.',
    look: { page: 'figures', color: 0xb45309 },
    published: false,
  }),
  app('guest-list', 2000, { name: 'Guest List', thumbnail: false }),
];
