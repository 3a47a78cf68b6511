// A supplier's site for agents that control a browser: a sign-in, an order, a long page, and misbehaving pages.
import { html, page, type Markup } from '../server/page.ts';
import { asText, type Call, type Reply, type Routes } from '../server/routes.ts';

export const orderSite = {
  path: '/practice/orders',
  email: 'dana@bakery.example',
  password: 'sourdough-42',
};

const { path, email, password } = orderSite;
const cookie = 'orders=signed-in';
const isSignedIn = ({ headers }: Call) => Boolean(headers.cookie?.includes(cookie));
const goTo = (name: string, headers = {}): Reply => ({
  status: 303,
  headers: { location: `${path}/${name}`, ...headers },
});

const signIn = (message = '') =>
  page(
    'Sign in to the mill',
    html`<p>${message}</p>
      <form method="post" action="${path}/sign-in">
        <input name="email" type="email" aria-label="Email" />
        <input name="password" type="password" placeholder="Password" />
        <button>Sign in</button>
      </form>`,
  );

const order = () =>
  page(
    'New order',
    html`<form method="post" action="${path}/new">
        <input name="customer" aria-label="Customer" />
        <select name="flour" aria-label="Flour">
          <option value="rye">Rye flour</option>
          <option value="spelt">Spelt flour</option>
        </select>
        <textarea name="note" aria-label="Note"></textarea>
        <button>Place order</button>
      </form>
      <a href="${path}/terms" target="_blank">Terms of delivery</a>
      <p style="margin-block-start: 1600px">The end of the page</p>`,
  );

const terms = () =>
  page(
    'Terms of delivery',
    html`${Array.from({ length: 80 }, (_, at): Markup => html`<p>${String(at + 1)}. The mill delivers on weekdays.</p>`)}
      <button>Accept</button>`,
  );

const troubles = () =>
  page(
    'Troubles',
    html`<button
        onclick="setTimeout(() => { const end = Date.now() + 25000; while (Date.now() < end); }, 100)"
      >
        Hang for 25 seconds
      </button>
      <button onclick="alert('Really?'); this.textContent = 'Answered'">Ask</button>
      <button onclick="document.body.requestFullscreen()">Fill the screen</button>
      <button onclick="print()">Print</button>
      <input type="file" aria-label="Attach" />
      <a href="data:text/html,elsewhere">Another kind of address</a>
      <a href="${path}/terms" download>Save the terms</a>`,
  );

export const orderSiteRoutes: Routes = {
  [`GET ${path}/{name}`]: (call) => {
    if (call.ids.name === 'troubles') return troubles();
    if (call.ids.name === 'terms') return terms();
    return isSignedIn(call) ? order() : signIn();
  },
  [`POST ${path}/sign-in`]: ({ body }) =>
    body.email === email && body.password === password
      ? goTo('new', { 'set-cookie': `${cookie}; Path=${path}` })
      : signIn('That email or password is wrong.'),
  [`POST ${path}/new`]: ({ body }) =>
    page(
      'Order placed',
      html`<p>${asText(body.flour)} for ${asText(body.customer)}: ${asText(body.note)}</p>
        <a href="${path}/new">New order</a>`,
    ),
};
