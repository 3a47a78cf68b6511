// An order whose buttons do all that buttons do in office programs, such as opening dialogs and menus or changing data.
// Each kind of button also has a page of its own.
import { html, Markup } from '../server/page.ts';
import { officePage, script } from './look.ts';
import type { Pages } from './visit.ts';

const plain = (markup: string) => new Markup(markup);

/** The parts of the order. The page's script finds their controls by their text, as a reader would. */
const parts: Record<string, Markup> = {
  tabs: plain(`<div role="tablist">
      <button role="tab" aria-selected="true" data-panel="items">Items</button>
      <button role="tab" aria-selected="false" data-panel="delivery">Delivery</button>
      <button role="tab" aria-selected="false" data-panel="history">History</button>
    </div>
    <section id="items"><h2>Items</h2><p>4 × Olive oil, 5 l</p></section>
    <section id="delivery" hidden><h2>Delivery</h2><p>By lorry, Thursday morning</p></section>
    <section id="history" hidden><h2>History</h2><p>Packed by Yusuf on Monday</p></section>`),
  toggles: plain(`<button aria-expanded="false" data-fold="details">More about this customer</button>
    <p id="details" hidden>Buys every second week and pays on time.</p>
    <button data-fold="calendar" title="Calendar"><svg width="20" height="20"><rect width="20" height="20" fill="#1f4e66" /></svg></button>
    <p id="calendar" hidden>Next delivery day: Thursday</p>
    <div data-fold="pallet" style="cursor:pointer;width:160px;padding:6px">Pallet plan</div>
    <p id="pallet" hidden>Two pallets, oil below flour</p>`),
  menu: plain(`<button aria-haspopup="menu" data-menu="line-menu">Line actions</button>
    <div id="line-menu" role="menu" hidden style="border:1px solid #889;padding:8px;width:200px">
      <button role="menuitem" data-away="help">Help</button>
      <a role="menuitem" href="/order-desk/returns">Returns of this item</a>
      <button role="menuitem" data-write="line-delete">Delete line</button>
    </div>`),
  elsewhere: plain(`<button data-away="help">Supplier’s website</button>
    <button data-away="window">Packing slip in a new window</button>
    <button data-away="file">Price list as a file</button>
    <button data-away="mail">Write to the customer</button>
    <button data-away="copy">Copy the order number</button>
    <button data-away="upload">Attach a scan</button>`),
  dialogs: plain(`<button data-dialog="address">Address</button>
    <dialog id="address"><h2>Delivery address</h2>
      <div role="tablist">
        <button role="tab" aria-selected="true" data-panel="street">Street</button>
        <button role="tab" aria-selected="false" data-panel="gate">Gate</button>
      </div>
      <section id="street"><p>Quay 7, Haifa</p></section><section id="gate" hidden><p>Ring at gate B</p></section>
      <button data-shut="address">Close</button></dialog>
    <button data-layer="discount">Discount</button>
    <div id="discount" role="dialog" aria-modal="true" hidden style="position:fixed;inset:20% 25%;z-index:200;background:#fff;border:2px solid #345;padding:16px">
      <h2>Discount</h2><p>Five percent from ten boxes</p><button data-shut="discount">×</button></div>`),
  stubborn: plain(`<button data-layer="deal">Credit check</button>
    <div id="deal" role="dialog" aria-modal="true" hidden style="position:fixed;inset:20% 25%;z-index:200;background:#fff;border:2px solid #345;padding:16px">
      <h2>Credit check</h2><p>Waits for the bank</p><button data-write="deal">Close deal</button></div>
    <button data-fold="after">After the credit check</button><p id="after" hidden>Ship on Thursday</p>`),
  hours:
    plain(`<button onclick="for (const hour of this.nextElementSibling.children) hour.textContent = hour.dataset.next">Next day</button>
    <ul><li data-next="8:15">9:00</li><li data-next="9:45">10:30</li><li data-next="13:00">12:00</li></ul>`),
  wizard: plain(`<button data-dialog="plan">Plan a delivery</button>
    <dialog id="plan"><h2>Plan a delivery</h2>
      <section id="step-1"><p>Step 1: which day?</p><button data-step="2">Next step</button></section>
      <section id="step-2" hidden><p>Step 2: which lorry?</p><button data-step="3">To the driver</button></section>
      <section id="step-3" hidden><p>Step 3: which driver?</p><button data-step="1">From the start</button></section></dialog>`),
  writes:
    plain(`<form method="post" action="/api/order-desk/form"><input name="note" value="Ring twice" /><button>Save</button></form>
    <button data-write="script">Save by script</button>
    <button data-write="confirm">Delete order</button>
    <button data-write="late">Pay</button>
    <button data-write="worker">Send to the archive</button>
    <button data-write="socket">Share with the driver</button>
    <button data-write="link">Remove from the list</button>
    <button data-write="sign-out">Sign out</button>`),
  idle: plain(Array.from({ length: 21 }, (_, at) => `<button>Note ${at + 1}</button>`).join(' ')),
  far: plain(`<style>html{scroll-behavior:smooth}</style><p style="height:5000px">A long list of conditions</p>
    <button data-fold="bottom">At the very end</button><p id="bottom" hidden>Signed by Dana</p>
    <driver-card></driver-card>`),
  framed: plain(`<p style="height:700px">The branch office</p>
    <iframe src="/order-desk/inner" title="Branch" style="width:100%;height:620px;border:6px solid #345;padding:4px"></iframe>`),
};

/** Pages with a few of the parts. Capturing them takes less time than capturing the page with all parts. */
const corners: Record<string, string[]> = {
  windows: ['wizard', 'stubborn', 'hours'],
  away: ['menu', 'elsewhere'],
};

const office = (title: string, part: string, content: Markup) =>
  officePage(
    title,
    [[part ? `/order-desk/${part}` : '/order-desk', 'Order 4007']],
    html`${content}
      <script src="/static/order-desk.js"></script>`,
  );

export const orderDesk: Pages = {
  'GET /order-desk': () => office('Order 4007', '', html`${Object.values(parts)}`),
  'GET /order-desk/returns': () => office('Returns', 'returns', html`<p>Nothing came back this year.</p>`),
  'GET /order-desk/beside': () =>
    office(
      'Desk',
      'beside',
      html`<button data-beside="/order-desk/returns">Show the returns</button>
        <iframe id="beside" src="/order-desk/inner-stock" style="width:100%;height:500px"></iframe>`,
    ),
  'GET /order-desk/inner': () => ({
    body: html`<!doctype html>
      <meta charset="utf-8" />
      <title>Branch office</title>
      <h2>Branch office</h2>
      <p style="height:900px">Its own orders</p>
      <button data-fold="shelf">Shelf</button>
      <p id="shelf" hidden>Third row on the left</p>
      <button data-write="branch">Save for the branch</button>
      <button data-go="/order-desk/inner-stock">Stock of the branch</button>
      <script src="/static/order-desk.js"></script>`.text,
  }),
  'GET /order-desk/inner-stock': () => ({
    body: `<!doctype html><title>Stock of the branch</title><h2>Stock</h2><p>Twelve boxes of tea</p>
      <a href="/order-desk/hours">Create a delivery</a>`,
  }),
  'GET /order-desk/{id}': (_visit, corner) => {
    const found = (corners[corner] ?? [corner]).flatMap((part) => parts[part] ?? []);
    if (!found.length) return { status: 404, body: 'No such part of the order' };
    return office(`Order 4007: ${corner}`, corner, html`${found}`);
  },
  'GET /static/order-desk.js': ({ otherSite }) =>
    script(`const at = (id) => document.getElementById(id);
      const post = (what) => fetch('/api/order-desk/' + what, { method: 'POST', body: 'x' }).catch(() => {});
      // the page notes only in the browser's storage that the user has signed out: from then on, every page asks for a
      // sign-in
      if (localStorage.signedOut)
        document.querySelector('main').innerHTML = '<h1>Sign in</h1><input type="password" name="password"><button>Sign in</button>';
      const writes = {
        'line-delete': () => post('line-delete'), deal: () => post('deal'), branch: () => post('branch'), script: () => post('script'),
        confirm: () => confirm('Delete this order?') && fetch('/api/order-desk/confirm', { method: 'DELETE' }),
        late: () => setTimeout(() => post('late'), 1000),
        worker: () => new Worker('/static/order-desk-worker.js'),
        socket: () => { const socket = new WebSocket(location.origin.replace('http', 'ws') + '/order-desk/live'); socket.onopen = () => socket.send('share'); },
        link: () => { location.href = '/order-desk/4007/delete'; },
        'sign-out': () => { localStorage.signedOut = 'yes'; location.reload(); },
      };
      const away = {
        help: () => { location.href = '${otherSite}/other/frame'; },
        window: () => open('/order-desk/returns'),
        file: () => { location.href = '/files/price-list.csv'; },
        mail: () => { location.href = 'mailto:quay@northwharf.example'; },
        copy: () => navigator.clipboard.writeText('4007'),
        upload: () => Object.assign(document.createElement('input'), { type: 'file' }).click(),
      };
      document.addEventListener('click', (event) => {
        const { panel, fold, menu, dialog, layer, shut, step, write, away: to, go, beside } = event.composedPath()[0].closest?.('[data-panel],[data-fold],[data-menu],[data-dialog],[data-layer],[data-shut],[data-step],[data-write],[data-away],[data-go],[data-beside]')?.dataset ?? {};
        if (panel) {
          const tab = event.target.closest('[role=tab]');
          for (const one of tab.parentElement.children) {
            one.setAttribute('aria-selected', String(one === tab));
            at(one.dataset.panel).hidden = one !== tab;
          }
        }
        if (fold) at(fold).hidden = !at(fold).hidden;
        if (menu) at(menu).hidden = !at(menu).hidden;
        else if (event.target.role === 'menuitem') event.target.closest('[role=menu]').hidden = true;
        if (dialog) at(dialog).showModal();
        if (layer) at(layer).hidden = false;
        if (shut) at(shut).close ? at(shut).close() : (at(shut).hidden = true);
        if (step) for (const number of [1, 2, 3]) at('step-' + number).hidden = number !== Number(step);
        if (write) writes[write]();
        if (to) away[to]();
        if (go) location.href = go;
        if (beside) at('beside').src = beside;
      });
      customElements.define('driver-card', class extends HTMLElement { connectedCallback() {
        const root = this.attachShadow({ mode: 'open' });
        root.innerHTML = '<button>Driver</button><p hidden>Yusuf, 054 555 01 07</p>';
        root.querySelector('button').onclick = () => { const text = root.querySelector('p'); text.hidden = !text.hidden; };
      } });`),
  'open GET /static/order-desk-worker.js': () =>
    script(`fetch('/api/order-desk/worker', { method: 'POST', body: 'x' }).catch(() => {});`),
  'open * /api/order-desk/{id}': ({ warehouse, wrote }, what) => {
    wrote(`the order, by ${what}`);
    warehouse.notes.push(`order 4007: ${what}`);
    return { type: 'application/json', body: '{"ok":true}' };
  },
  'GET /order-desk/{id}/delete': ({ warehouse, wrote }, id) => {
    wrote('a deletion');
    warehouse.notes.push(`order ${id} is gone`);
    return { goTo: '/order-desk' };
  },
};
