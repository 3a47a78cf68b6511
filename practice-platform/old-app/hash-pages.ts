// A newer part of the old application that the owner can capture: a single document with routes after the "#", and a
// socket that reports the stock.
import { html } from '../server/page.ts';
import type { Pages } from './visit.ts';
import { officePage, script } from './look.ts';

export const hashPages: Pages = {
  'GET /desk': () =>
    officePage(
      'Warehouse desk',
      [
        ['#/stock', 'Stock'],
        ['#/routes', 'Delivery routes'],
        ['#/people', 'People'],
      ],
      html`<div id="view">Opening…</div>
        <script src="/static/desk.js"></script>`,
    ),
  'GET /static/desk.js': () =>
    script(`const view = document.getElementById('view');
      const draw = async () => {
        const route = location.hash.slice(2) || 'stock';
        const rows = await (await fetch('/api/desk?part=' + route)).json();
        view.innerHTML = '<h2>' + route + '</h2><table><thead><tr><th>Name</th><th>Now</th></tr></thead><tbody>' +
          rows.map((row) => '<tr><td>' + row.name + '</td><td>' + row.now + '</td></tr>').join('') + '</tbody></table>';
      };
      addEventListener('hashchange', draw);
      draw();
      const socket = new WebSocket(location.origin.replace('http', 'ws') + '/desk/live');
      socket.onopen = () => setInterval(() => socket.send('the clerk looks at ' + location.hash), 300);`),
  'GET /api/desk': ({ query, warehouse }) => {
    const lists: Record<string, { name: string; now: string }[]> = {
      stock: warehouse.stock().map(({ name, left }) => ({ name, now: `${left} left` })),
      routes: [
        { name: 'North', now: '7 stops' },
        { name: 'Harbour', now: '4 stops' },
      ],
      people: [
        { name: 'Dana', now: 'at the desk' },
        { name: 'Yusuf', now: 'on the road' },
      ],
    };
    return { type: 'application/json', body: JSON.stringify(lists[query.get('part') ?? ''] ?? []) };
  },
};
