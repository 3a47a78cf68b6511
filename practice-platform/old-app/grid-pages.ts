// Lists with more entries than they show at once. Each list has its own page and its own way to reach the other
// entries.
import { createHash } from 'node:crypto';
import { html, Markup } from '../server/page.ts';
import { officePage, script } from './look.ts';
import type { Answer, Pages } from './visit.ts';

const PAGE = 20;
const ORDERS = 480;

const goods = ['Flour', 'Olive oil', 'Chickpeas', 'Green tea', 'Honey', 'Sea salt'];
const states = ['New', 'Packed', 'Sent', 'Paid'];
const rowOf = (number: number) => [
  `A-${number}`,
  goods[number % goods.length]!,
  String(1 + ((number * 7) % 9)),
  states[Math.floor(number / 5) % states.length]!,
];
const heads = ['Order', 'Item', 'Boxes', 'State'];

const table = (first: number, count: number) =>
  new Markup(
    `<table id="list"><thead><tr>${heads.map((head) => `<th>${head}</th>`).join('')}</tr></thead><tbody>${rows(first, count)}</tbody></table>`,
  );

const rows = (first: number, count: number) =>
  Array.from({ length: count }, (_, at) => {
    const number = first + at;
    const cells = rowOf(number).map((cell) => `<td>${cell}</td>`);
    return `<tr data-id="${number}">${cells.join('')}</tr>`;
  }).join('');

const place = (title: string, kind: string, content: Markup, dir = 'ltr') =>
  officePage(title, [[`/grids/${kind}`, 'All orders']], content, dir);

const wideHeads = [
  'הזמנה',
  'לקוח',
  'עיר',
  'פריט',
  'ארגזים',
  'משקל',
  'נהג',
  'יום',
  'שעה',
  'מצב',
  'סכום',
  'הערה',
];

export const keyOfTill = (till: number) => createHash('md5').update(`till ${till}`).digest('hex');

let leftAt = 1;

const kinds: Record<string, (query: URLSearchParams) => Answer> = {
  paged(query) {
    const now = Math.min(ORDERS / PAGE, Math.max(1, Number(query.get('page')) || 1));
    const first = (now - 1) * PAGE + 1;
    return place(
      'Orders by page',
      'paged',
      html`${table(first, PAGE)}
        <div class="pager">
          ${now > 1 ? html`<a href="/grids/paged?page=${String(now - 1)}">Previous</a>` : ''}
          <span>${String(first)}–${String(first + PAGE - 1)} of ${String(ORDERS)}</span>
          ${now < ORDERS / PAGE ? html`<a href="/grids/paged?page=${String(now + 1)}">Next</a>` : ''}
        </div>`,
    );
  },
  /** A list of tills. From the second page on each row contains a secret key, and the third page fails to load. */
  torn(query) {
    const now = Number(query.get('page')) || 1;
    if (now > 2) return { status: 500, body: 'The tills are being counted' };
    const tills = Array.from({ length: 10 }, (_, at) => 10 * now + at);
    const keyOf = (till: number) => (now > 1 ? keyOfTill(till) : 'None');
    return place(
      'Tills',
      'torn',
      new Markup(
        `<table><thead><tr><th>Till</th><th>Place</th><th>Key</th></tr></thead>${tills.map((till) => `<tr><td>${till}</td><td>Haifa</td><td>${keyOf(till)}</td></tr>`).join('')}</table>
        <button>Count again</button>
        <div class="pager"><a href="/grids/torn?page=${now + 1}">Next page</a></div>`,
      ),
    );
  },
  /** The server remembers at which page the list was left. */
  left(query) {
    leftAt = Number(query.get('page')) || leftAt;
    const turn = (page: number, label: string) =>
      html`<button onclick="location = '/grids/left?page=${String(page)}'">${label}</button>`;
    return place(
      'Orders where you left them',
      'left',
      html`${table(leftAt * 10 - 9, 10)}
        <div class="pager">
          ${leftAt > 1 ? html`${turn(1, 'First')} ${turn(leftAt - 1, 'Previous')}` : ''}
          ${leftAt < 3 ? turn(leftAt + 1, 'Next') : ''}
        </div>
        <button>Count again</button>`,
    );
  },
  /** Two lists whose pages are turned together, by the same value in the address. */
  pair(query) {
    const from = Number(query.get('from')) || 0;
    const orders = query.get('orders') ?? '10';
    const list = (title: string, first: number, count: number) =>
      html`<section>
        <h2>${title}</h2>
        ${table(first + from, Math.max(0, Math.min(5, count - from)))}
        <div>
          ${
            from + 5 < count
              ? html`<a href="?from=${String(from + 5)}&orders=${orders}"
                  ><img src="/images/next.png" alt="Next page"
                /></a>`
              : ''
          }
        </div>
      </section>`;
    return place(
      'Orders and returns',
      'pair',
      html`${list('Orders', 1, Number(orders))} ${list('Returns', 101, 15)}`,
    );
  },
  posted: () =>
    place(
      'Orders by post',
      'posted',
      html`${table(1, 10)}
        <div class="pager"><span>Page 1 of 6</span> <button data-more="post">Next</button></div>
        <script src="/static/grids.js"></script>`,
    ),
  /** The page numbers are redrawn with each page, and only their style shows the current one. */
  numbered: () =>
    place(
      'Orders by number',
      'numbered',
      html`<p>60 orders</p>
        ${table(1, 10)}
        <div id="numbers"></div>
        <script src="/static/grids.js"></script>`,
    ),
  more: () =>
    place(
      'Orders, more and more',
      'more',
      html`${table(1, 10)}
        <div class="pager"><span>34 records</span> <button data-more="get">Load more</button></div>
        <button>Delete this list</button>
        <script src="/static/grids.js"></script>`,
    ),
  virtual: () =>
    place(
      'All orders since 1998',
      'virtual',
      html`<div
          id="virtual"
          role="grid"
          aria-rowcount="5000"
          style="height:400px;overflow:auto;position:relative"
        ></div>
        <script src="/static/grids.js"></script>`,
    ),
  wide: () =>
    place(
      'הזמנות לפי נהג',
      'wide',
      new Markup(
        `<div style="width:700px;overflow-x:auto;scroll-behavior:smooth"><table style="width:2400px"><thead><tr>${wideHeads.map((head) => `<th style="width:200px">${head}</th>`).join('')}</tr></thead><tbody>${[1, 2, 3].map((row) => `<tr data-id="${row}">${wideHeads.map((head) => `<td>${head} ${row}</td>`).join('')}</tr>`).join('')}</tbody></table></div>`,
      ),
      'rtl',
    ),
  library: () =>
    place(
      'Stock',
      'library',
      new Markup(
        `<div class="ag-root"><div class="ag-header"><span class="ag-header-cell-text">Item</span><span class="ag-header-cell-text">Left</span></div><div class="ag-center-cols-container">${goods.map((name, at) => `<div class="ag-row" row-id="${at}"><span class="ag-cell">${name}</span> <span class="ag-cell">${40 + at}</span></div>`).join('')}</div></div>`,
      ),
    ),
  shared: () =>
    place(
      'Two lists',
      'shared',
      html`<div>${table(1, 5)} ${table(6, 5)}</div>
        <div class="pager"><button>Previous</button> <button>Next</button></div>`,
    ),
  twins: () =>
    place(
      'Returns',
      'twins',
      new Markup(
        '<table><thead><tr><th>Item</th><th>Boxes</th><th>Why</th></tr></thead><tbody><tr><td>Honey</td><td>1</td><td>Broken</td></tr><tr><td>Honey</td><td>1</td><td>Broken</td></tr></tbody></table>',
      ),
    ),
};

export const gridPages: Pages = {
  'GET /grids': () =>
    officePage(
      'Lists',
      Object.keys(kinds).map((kind) => [`/grids/${kind}`, kind]),
      html`<p>Every list of the office.</p>`,
    ),
  'GET /grids/{id}': ({ query }, kind) => kinds[kind]?.(query) ?? { status: 404, body: 'No such list' },
  'GET /api/more-orders': ({ query, headers, wrote }) => {
    if (headers.cookie?.includes('page=')) wrote('the page at which a list was left');
    const first = Number(query.get('from')) || 1;
    const last = query.has('all') ? 60 : 34;
    return { body: rows(first, Math.max(0, Math.min(10, last + 1 - first))) };
  },
  'POST /api/more-orders': ({ wrote, body }) => {
    wrote('a list, as far as anybody can tell');
    return { body: rows(Number(body) || 1, 10) };
  },
  'GET /static/grids.js': () =>
    script(`const body = document.querySelector('#list tbody');
      document.querySelector('[data-more]')?.addEventListener('click', async ({ target }) => {
        const from = 1 + Number(body.lastElementChild.dataset.id);
        const posts = target.dataset.more === 'post';
        const answer = posts ? fetch('/api/more-orders', { method: 'POST', body: from }) : fetch('/api/more-orders?from=' + from);
        const rows = await answer.then((one) => one.text(), () => '');
        if (!rows) return;
        if (posts) body.innerHTML = rows; else body.insertAdjacentHTML('beforeend', rows);
      });
      const numbers = document.getElementById('numbers');
      const count = (now) => {
        const near = [1, 2, 3, 4, 5, 6].filter((page) => page === 1 || page === 6 || Math.abs(page - now) < 2 || (now === 1 && page === 3));
        numbers.replaceChildren(...near.flatMap((page, at) => {
          const button = document.createElement('button');
          button.textContent = page;
          if (page === now) button.style.background = 'gold';
          button.onclick = async () => {
            body.innerHTML = await (await fetch('/api/more-orders?all=1&from=' + (page * 10 - 9))).text();
            document.cookie = 'page=' + page + '; path=/';
            count(page);
          };
          return at && page - near[at - 1] > 1 ? ['…', button] : [button];
        }));
      };
      if (numbers) count(1);
      const grid = document.getElementById('virtual');
      if (grid) {
        const height = 32;
        const draw = () => {
          const first = Math.floor(grid.scrollTop / height);
          let inner = '<div style="height:' + 5000 * height + 'px"></div><div role="row" style="position:sticky;top:0"><span role="columnheader">Order</span> <span role="columnheader">Boxes</span> <span role="columnheader">Gate key</span></div>';
          for (let at = first; at < Math.min(5000, first + 14); at++)
            inner += '<div role="row" data-id="' + (at + 1) + '" aria-rowindex="' + (at + 1) + '" style="position:absolute;top:' + (at + 1) * height + 'px;height:' + height + 'px"><span role="gridcell">B-' + (at + 1) + '</span> <span role="gridcell">' + (1 + at % 9) + '</span> <span role="gridcell">planted-' + at + 'a7f3c9e1b5</span></div>';
          grid.innerHTML = inner;
        };
        grid.addEventListener('scroll', draw);
        draw();
      }`),
};
