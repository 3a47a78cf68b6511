// Forms of every kind found in an office, each on a page of its own. By the app's rules for captures (`fill-rules.ts`),
// only the first one may be filled in.
import { html, Markup } from '../server/page.ts';
import { officePage, script } from './look.ts';
import type { Pages } from './visit.ts';

const field = (label: string, name: string, more = '') =>
  `<p><label>${label} <input name="${name}" ${more}></label></p>`;

/** Fields with the names of properties that every element has: `form.id` is then the field instead of the form's id. */
const awkward = ['id', 'attributes', 'elements']
  .map((name) => `<input type="hidden" name="${name}">`)
  .join('');

const forms: Record<string, [title: string, markup: string]> = {
  'new-customer': [
    'New customer',
    `<form id="customer" name="customer" method="post" action="/api/new-customers">${awkward}${field('Name', 'name', 'required')}${field('Children’s portions', 'children')}${field('Town', 'town')}${field('E-mail', 'email', 'type="email"')}${field('Boxes a week', 'boxes', 'type="number" min="5" max="50" step="5"')}${field('Customer number', 'number', 'pattern="[A-Z]{2}-\\d{4}"')}<p><label>Tour <select name="tour"><option value="">Choose</option><option value="x">Cancel</option><option value="n">North</option></select></label></p><button>Save</button></form>`,
  ],
  native: [
    'New supplier',
    `<form method="post" action="/api/new-customers">${field('Name', 'name')}${field('Town', 'town')}<button>Save</button></form>`,
  ],
  edit: [
    'Customer 101',
    `<form id="edit" method="post" action="/api/new-customers">${field('Name', 'name', 'value="Corner Bakery"')}${field('Town', 'town', 'value="Haifa"')}${field('Phone', 'phone')}<button>Save</button></form>`,
  ],
  card: [
    'Pay by card',
    `<form id="card" method="post" action="/api/new-customers">${field('Name', 'name')}${field('Card number', 'cardnumber')}<button>Pay</button></form>`,
  ],
  search: [
    'Search',
    `<form>${field('Customer', 'customer')}${field('Town', 'town')}<button>Find</button></form>`,
  ],
};

export const formPages: Pages = {
  'GET /forms': () =>
    officePage(
      'Forms',
      Object.entries(forms).map(([kind, [title]]) => [`/forms/${kind}`, title]),
      html`<p>What the office fills in.</p>`,
    ),
  'GET /forms/{id}': (_visit, kind) => {
    const [title, markup] = forms[kind] ?? [];
    if (!title || !markup) return { status: 404, body: 'No such form' };
    const content = html`${new Markup(markup)}
      <script src="/static/forms.js"></script>`;
    return officePage(title, [[`/forms/${kind}`, title]], content);
  },
  // the script sends even an empty form, and stores changes as a draft at once
  'GET /static/forms.js': () =>
    script(`const send = (form) => fetch('/api/new-customers', { method: 'POST', body: new URLSearchParams(new FormData(form)) }).catch(() => {});
      for (const form of document.querySelectorAll('#customer, #edit, #card')) {
        form.noValidate = true;
        form.addEventListener('submit', (event) => { event.preventDefault(); send(form); });
        if (form.id === 'edit') form.addEventListener('change', () => send(form));
      }
      const customer = document.getElementById('customer');
      customer?.addEventListener('input', () => { localStorage.draft = JSON.stringify([...new FormData(customer)]); });
      document.title += localStorage.draft?.includes('QVE2SW') ? ' (a strange draft)' : '';`),
  'POST /api/new-customers': ({ warehouse, body, wrote }) => {
    wrote('a new customer');
    warehouse.notes.push(`new customer: ${body}`);
    return { type: 'application/json', body: '{"ok":true}' };
  },
};
