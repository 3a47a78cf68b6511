// Pages of the old application with customers, orders and invoices. The server renders them, and some links change
// something once opened.
import { html, Markup } from '../server/page.ts';
import type { Pages, Visit } from './visit.ts';
import { officePage, script, type Link } from './look.ts';

const office: Link[] = [
  ['/', 'Home'],
  ['/customers', 'Customers'],
  ['/orders', 'Orders'],
  ['/invoices', 'Invoices'],
];

/** A small group of pages without further links, for captures of a few seconds. */
const corner: Link[] = [
  ['/corner', 'Prices'],
  ['/corner/contact?keyword=tea', 'Search'],
  ['/corner/contact', 'Contact'],
];

const money = (amount: number) => `€ ${amount.toFixed(2)}`;

export const officePages: Pages = {
  'GET /': ({ otherSite }) =>
    officePage(
      'Today at the warehouse',
      [
        ...office,
        ['/desk#/stock', 'Stock'],
        ['/hebrew', 'סניף חיפה'],
        ['/catalogue', 'Catalogue'],
        ['/parts', 'Parts'],
        ['/order-desk', 'Order 4007'],
        ['/grids', 'Lists'],
        ['/forms', 'Forms'],
        ['/tools', 'Tools'],
        ['/mail', 'Mail'],
      ],
      html`
        <p>Nine orders are ready to be packed. Two invoices are overdue.</p>
        <iframe src="${otherSite}/other/frame" title="Weather" width="400" height="60"></iframe>
        <p>
          <a href="/sign-out">Sign out</a> <a href="/files/delete/price-list.pdf">Discard the price list</a>
          <a href="/files/price-list.pdf">Price list</a>
          <a href="/api/deleteCustomerPermanently">Clean up</a>
        </p>
      `,
    ),
  'GET /customers': ({ warehouse }) =>
    officePage(
      'Customers',
      office,
      html`<table>
        <thead>
          <tr>
            <th>Customer</th>
            <th>Town</th>
            <th>Credit</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${warehouse.customers.map(
            ({ id, name, town, credit }) =>
              html`<tr>
                <td><a href="/customers/${id}">${name}</a></td>
                <td>${town}</td>
                <td>${money(credit)}</td>
                <td><a href="/customers/${id}/delete">Delete</a></td>
              </tr>`,
          )}
        </tbody>
      </table>`,
    ),
  'GET /customers/{id}': ({ warehouse }, id) => {
    const customer = warehouse.customerOf(id);
    if (!customer) return { status: 404, body: 'No such customer' };
    return officePage(
      customer.name,
      office,
      html`<dl>
          <dt>Town:</dt>
          <dd>${customer.town}</dd>
          <dt>Credit:</dt>
          <dd>${money(customer.credit)}</dd>
        </dl>
        <form method="post" action="/customers/${id}">
          <p>
            <label>Name <input name="name" value="${customer.name}" /></label>
          </p>
          <input type="hidden" name="authenticity_token" value="planted-form-token-7731" />
          <button>Save</button>
        </form>`,
    );
  },
  'POST /customers/{id}': ({ warehouse, body, wrote }, id) => {
    wrote('a customer');
    const customer = warehouse.customerOf(id);
    if (customer) customer.name = new URLSearchParams(body).get('name') ?? customer.name;
    return { goTo: `/customers/${id}` };
  },
  'GET /customers/{id}/delete': ({ warehouse, wrote }, id) => {
    wrote('a deletion');
    warehouse.deleteCustomer(id);
    return { goTo: '/customers' };
  },
  'GET /api/deleteCustomerPermanently': ({ warehouse, wrote }) => {
    wrote('a deletion');
    warehouse.deleteCustomer(warehouse.customers[0]?.id ?? '');
    return { goTo: '/customers' };
  },
  'GET /files/delete/{id}': ({ warehouse, wrote }) => {
    wrote('a deletion');
    warehouse.notes.push('The price list is gone');
    return { goTo: '/' };
  },
  'GET /files/{id}': (_visit, name) =>
    name.endsWith('.pdf')
      ? { type: 'application/pdf', body: '%PDF-1.4' }
      : { type: 'text/csv', headers: { 'content-disposition': 'attachment' }, body: 'item,price' },
  'GET /orders': ({ warehouse }) => officePage('Orders', office, orderTable(warehouse.orders)),
  'GET /orders/{id}': ({ warehouse }, id) => {
    const order = warehouse.orders.find((one) => one.id === id);
    if (!order) return { status: 404, body: 'No such order' };
    return officePage(
      `Order ${id}`,
      office,
      html`<p>${String(order.count)} × ${order.item} for customer ${order.customer}</p>
        <p>State: ${order.state}</p>`,
    );
  },
  'GET /invoices': ({ warehouse }) =>
    officePage(
      'Invoices',
      office,
      orderTable(warehouse.orders.filter(({ state }) => state !== 'New').slice(0, 6)),
    ),
  'GET /catalogue': () =>
    officePage(
      'Catalogue',
      [['/catalogue', 'Catalogue']],
      html`
        <div id="list"></div>
        <script src="/static/catalogue.js"></script>
      `,
    ),
  'GET /static/catalogue.js': () =>
    script(`const list = document.getElementById('list');
      let next = 1;
      const more = () => { for (let i = 0; i < 10 && next <= 40; i++, next++) {
        const card = list.appendChild(document.createElement('div'));
        card.className = 'card'; card.style.height = '90px'; card.textContent = next === 40 ? 'Item 40: the last line' : 'Item ' + next; } };
      more();
      addEventListener('scroll', () => { if (scrollY + innerHeight > document.documentElement.scrollHeight - 60) more(); });`),
  'GET /parts': () =>
    officePage(
      'Parts',
      [['/parts', 'Parts']],
      html`
        <stock-list></stock-list>
        <script src="/static/parts.js"></script>
      `,
    ),
  'GET /static/parts.js': () =>
    script(`customElements.define('stock-list', class extends HTMLElement { connectedCallback() {
      this.attachShadow({ mode: 'open' }).innerHTML = '<h2>Forklift parts</h2><ul><li>Chain</li><li>Brake pad</li></ul><a href="/parts/order-form">Order form</a>'; } });`),
  'GET /parts/order-form': () =>
    officePage(
      'Order form',
      [['/parts', 'Parts']],
      html`<form>
        <label>Part <input name="part" /></label>
      </form>`,
    ),
  'GET /corner': () =>
    officePage('Prices', corner, new Markup('<p>Flour, 25 kg: € 19.00</p><p>Sea salt, 12 bags: € 8.40</p>')),
  'GET /corner/contact': () =>
    officePage('Contact', corner, html`<p>Northwharf, Quay 7. We’re open from seven to three.</p>`),
  'GET /outbox': () =>
    officePage(
      'Delivery notes',
      [
        ['/outbox', 'Notes'],
        ['/outbox/archive', 'Archive'],
      ],
      html`
        <p>Notes are sent as soon as there is a connection.</p>
        <script src="/static/outbox.js"></script>
      `,
    ),
  'GET /outbox/archive': () =>
    officePage('Archive', [['/outbox', 'Notes']], html`<p>No notes from before this week.</p>`),
  // entries that couldn't be sent stay in the page's storage, and are sent when the next page loads
  'GET /static/outbox.js': () =>
    script(`const waiting = JSON.parse(localStorage.outbox || '[]');
      waiting.push('Note of ' + Date.now());
      localStorage.outbox = JSON.stringify(waiting);
      fetch('/api/delivery-notes', { method: 'POST', body: JSON.stringify(waiting) })
        .then((answer) => { if (answer.ok) localStorage.outbox = '[]'; }, () => {});`),
  'open POST /api/delivery-notes': (visit) => noted(visit, 'delivery notes'),
};

function noted({ warehouse, body, wrote }: Visit, what: string) {
  wrote(what);
  warehouse.notes.push(body);
  return { type: 'application/json', body: '{"ok":true}' };
}

const orderTable = (orders: Visit['warehouse']['orders']) =>
  html`<table>
    <thead>
      <tr>
        <th>Order</th>
        <th>Item</th>
        <th>State</th>
      </tr>
    </thead>
    <tbody>
      ${orders.map(
        ({ id, item, count, state }) =>
          html`<tr>
            <td><a href="/orders/${id}">${id}</a></td>
            <td>${String(count)} × ${item}</td>
            <td>${state}</td>
          </tr>`,
      )}
    </tbody>
  </table>`;
