// Pages that never come to rest: something pulses, turns or loads forever, or appears only under the pointer.
import { Markup } from '../server/page.ts';
import { officePage } from './look.ts';
import { ink, mailSecrets } from './mail-pages.ts';
import type { Pages } from './visit.ts';

const desk = `<style>
    @keyframes pulse { 50% { transform: scale(1.6); opacity: 0 } }
    .news { display: inline-block; width: 9px; height: 9px; background: #c33; animation: pulse 0.9s infinite }
    .row-tools { position: relative; left: -9999px }
    tr:hover .row-tools { position: static }
    .old-way { position: absolute; left: -5000px }
  </style>
  <div class="interface-skeleton">
    <p>Messages <span class="news"></span></p>
    <button onclick="this.closest('div').textContent = 'One moment'; fetch('/restless/book', { method: 'POST' })">Empty the yard</button>
    <button onclick="this.nextElementSibling.hidden = false; fetch('/restless/book', { method: 'POST' })">Book the lorry</button>
    <span class="spinner" aria-busy="true" hidden style="width: 20px; height: 20px">…</span>
    <button onclick="document.cookie = 'menu=folded; path=/'; localStorage.menu = 'folded'; setTimeout(() => fetch('/restless/news'), 400)">Collapse menu</button>
    <button class="old-way">The old way</button>
    <table>
      <tr><th>Order</th><th>Customer</th></tr>
      <tr><td>4007 <span class="row-tools"><button onclick="quick.showModal()">Quick edit</button></span></td><td>Corner shop</td></tr>
    </table>
    <dialog id="quick" onclose="document.cookie = 'menu=folded; path=/'; fetch('/restless/news')"><h2>Order 4007</h2><p>Four boxes of oil</p><button onclick="quick.close()">Close</button></dialog>
  </div>`;

/** A counter that is redrawn several times a second, together with a password. */
const ticker = `<div id="till"></div>
  <script>
    let sold = 0;
    setInterval(() => (till.innerHTML = '<p>Loaves sold: ' + ++sold + '</p><dl><dt>Password</dt><dd style="${ink}">${mailSecrets.written}</dd></dl>'), 150);
  </script>`;

/** Each page has to renew the session, or the user is signed out. */
const renewing = `<p id="greeting">One moment</p>
  <script>
    fetch('/renewing/session', { method: 'POST' }).then(
      () => (greeting.textContent = 'Good morning, Dana'),
      () => (location.href = '/sign-in'),
    );
  </script>`;

const byAddress = (isIn: boolean) =>
  isIn
    ? officePage(
        'My day',
        [['/by-address?sessionid=dana-2026-12', 'Orders']],
        new Markup('<p id="greeting">Good morning, Dana</p>'),
      )
    : officePage('Sign in', [], new Markup('<input type="password">'));

/**
 * The `warehouse` of each running old application whose lists show only one booking. Opening the link "Only mine" sets
 * this filter; opening it again removes it.
 */
const filtered = new WeakSet<object>();

/** Doubles the list when somebody scrolls. */
const moreBelow = `<script>
    addEventListener('scroll', () => document.body.insertAdjacentHTML('beforeend', document.body.innerHTML), { once: true });
  </script>`;

function bookings(warehouse: object, title: string, links: [string, string][], below = '') {
  const rows = Array.from(
    { length: filtered.has(warehouse) ? 1 : 60 },
    (_, at) => `<p>Booking ${at + 1} for the ${title.toLowerCase()}, with a lorry and two helpers</p>`,
  );
  return officePage(title, links, new Markup(rows.join('') + below));
}

export const restlessPages: Pages = {
  'GET /filtered/yard': ({ warehouse }) =>
    bookings(warehouse, 'Yard', [
      ['/filtered/only-mine', 'Only mine'],
      ['/filtered/ramp', 'Ramp'],
    ]),
  'GET /filtered/ramp': ({ warehouse }) =>
    bookings(warehouse, 'Ramp', [['/filtered/top', 'To the top']], moreBelow),
  'GET /filtered/top': () => ({ goTo: '/filtered/ramp' }),
  'GET /filtered/only-mine'({ warehouse }) {
    if (!filtered.delete(warehouse)) filtered.add(warehouse);
    return { goTo: '/filtered/yard' };
  },
  'GET /restless/desk': () => officePage('Lively desk', [], new Markup(desk)),
  'GET /restless/ticker': () => officePage('Sold today', [['/restless/desk', 'Desk']], new Markup(ticker)),
  'GET /renewing': () => officePage('My day', [], new Markup(renewing)),
  // this address contains the session, so whoever has it is signed in
  'GET /by-address/enter': () => ({ goTo: '/by-address?sessionid=dana-2026-12' }),
  'open GET /by-address': ({ query }) => byAddress(query.has('sessionid')),
  'POST /renewing/session': () => ({ type: 'application/json', body: '{}' }),
  'POST /restless/book': ({ wrote }) => {
    wrote('a booking');
    return { body: 'Booked' };
  },
  // the server stores a setting that it gets in a cookie, so even this GET request changes something
  'GET /restless/news': ({ headers, wrote }) => {
    if (headers.cookie?.includes('menu=folded')) wrote('a folded menu');
    return { type: 'application/json', body: '[]' };
  },
};
