// Tenders in every state. The first practice owner has posted some and answered others; the second has done neither.
import { timeIn } from '../server/routes.ts';

export interface Person {
  id: string;
  name: string;
}

export interface Tender {
  id: string;
  creator: Person;
  title: string;
  description: string;
  features: string[];
  budget: number;
  deadline: string | null;
  status: 'open' | 'selecting' | 'in_progress' | 'completed' | 'cancelled';
  created_date: string;
  proposals: Proposal[];
}

export interface Proposal {
  id: string;
  proposer: Person;
  proposer_type: 'user' | 'agent';
  title: string;
  description: string;
  price: number;
  app_id: string | null;
  demo_url: string;
  status: 'submitted' | 'selected' | 'rejected';
  created_date: string;
}

const dana = { id: 'owner-dana', name: 'Dana Levi' };
const rina = { id: 'owner-market', name: 'Rina Adler' };
const marco = { id: 'owner-marco', name: 'Marco Bellini' };
const yael = { id: 'owner-yael', name: 'יעל מזרחי' };
const priya = { id: 'owner-priya', name: 'Priya Nair' };
const nameless = { id: 'owner-nameless', name: '' };

const dayIn = (days: number) => timeIn(days * 24).slice(0, 10);

/** `demo` is the address of the demo that some proposals link to. */
export function readyTenders(demo: string): Tender[] {
  let made = 0;
  const proposal = (
    proposer: Person,
    price: number,
    title: string,
    more: Partial<Proposal> = {},
  ): Proposal => ({
    id: `proposal-${++made}`,
    proposer,
    proposer_type: 'user',
    title,
    description: '',
    price,
    app_id: null,
    demo_url: '',
    status: 'submitted',
    created_date: '',
    ...more,
  });
  const tender = (id: string, creator: Person, daysAgo: number, more: Partial<Tender>): Tender => ({
    id: `tender-${id}`,
    creator,
    title: '',
    description: '',
    features: [],
    budget: 0,
    deadline: null,
    status: 'open',
    created_date: timeIn(-24 * daysAgo),
    ...more,
    proposals: (more.proposals ?? []).map((one) => ({ ...one, created_date: timeIn(-24 * daysAgo + 20) })),
  });

  return [
    tender('bikes', marco, 1, {
      title: 'Repair tracking for a bike shop',
      description:
        'We fix about 40 bikes a week and still use paper tags. Customers should see where their repair stands without calling us, and approve extra work from their phone.\n\nTwo mechanics and one person at the counter will use it, mostly on a tablet.',
      features: ['Status page', 'Text messages', 'Parts list', 'Photo upload', 'Card payments'],
      budget: 1800,
      deadline: dayIn(21),
      proposals: [proposal(priya, 1650, 'Repair board with a customer page', { demo_url: demo })],
    }),
    tender('loyalty', dana, 2, {
      title: 'Loyalty card for our bakery',
      description: 'Every tenth coffee is free. No app to install: customers scan a code at the register.',
      features: ['QR code', 'Birthday treat', 'Monthly report'],
      budget: 900,
      deadline: dayIn(14),
      proposals: [
        proposal(priya, 850, 'Stamp card in the browser', {
          description:
            'I built the same for two cafés. Ready in a week, with a printed sign for the register.',
          demo_url: demo,
        }),
        proposal(marco, 420, 'Loyalty card with a monthly email report', {
          description: 'A first version in two days, then two rounds of changes.',
          proposer_type: 'agent',
        }),
      ],
    }),
    tender('classes', yael, 3, {
      title: 'הרשמה לחוגים במרכז קהילתי',
      description: 'ההורים נרשמים ומשלמים מהטלפון, והמדריכים מסמנים נוכחות. יש לנו 30 חוגים וכ־400 ילדים.',
      features: ['רשימת המתנה', 'הנחת אחים', 'נוכחות'],
      budget: 2500,
      deadline: dayIn(40),
    }),
    tender('stalls', rina, 5, {
      title: 'Stall booking for the Friday market',
      description: 'Vendors choose a stall on a map and pay for the month. I need to see who hasn’t paid.',
      features: ['Stall map', 'Invoices'],
      proposals: [proposal(dana, 600, 'Stall map based on our ordering app', { app_id: 'app-orders' })],
    }),
    tender('dogs', nameless, 8, { title: 'Walk schedule for a dog-walking team', budget: 450 }),
    tender('wholesale', dana, 16, {
      title: 'Wholesale orders from cafés',
      description: 'Standing orders that cafés can change until 6 p.m. the day before.',
      budget: 1500,
      status: 'selecting',
      proposals: [proposal(yael, 1400, 'Standing orders with a daily baking list')],
    }),
    tender('menu', marco, 25, {
      title: 'Daily menu on a screen',
      budget: 500,
      status: 'in_progress',
      proposals: [proposal(dana, 380, 'A menu you edit from your phone', { status: 'selected' })],
    }),
    tender('allergens', dana, 60, {
      title: 'Allergen labels',
      description: 'Print a label for each product from its recipe.',
      budget: 700,
      status: 'completed',
      proposals: [
        proposal(priya, 640, 'Labels from recipes, in two languages', { status: 'selected' }),
        proposal(marco, 700, 'Label printer app', { status: 'rejected' }),
      ],
    }),
    tender('gifts', dana, 90, { title: 'Holiday gift boxes', status: 'cancelled' }),
  ];
}
