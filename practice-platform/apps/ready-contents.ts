// Contents of the apps that exist at the start. "Order ahead" has several days of history; the other apps are small.
import { HOUR_MS } from '../../app/src/shared/durations.ts';
import type { App } from './app-store.ts';
import { saveVersion, type BuildMessage, type Contents, type Files } from './app-contents.ts';

export interface Palette {
  primary?: string;
  secondary?: string;
  bg?: string;
  text?: string;
}

export const homePage = (title: string, ...sections: string[]) => `import Header from '../components/Header';

export default function Home() {
  return (
    <main className="home">
      <h1>${title}</h1>
${sections.map((text) => `      <section><p>${text}</p></section>`).join('\n')}
    </main>
  );
}
`;

export const sheet = ({
  primary = '#3f5be0',
  secondary = '#b0702a',
  bg = '#ffffff',
  text = '#1f1f22',
}: Palette = {}) => `:root {
  --primary: ${primary};
  --secondary: ${secondary};
}

body {
  margin: 0;
  background: ${bg};
  color: ${text};
  font: 16px/1.6 system-ui, sans-serif;
}

.home { max-width: 720px; margin: 64px auto; padding: 0 24px; }
h1 { color: var(--primary); font-size: 40px; line-height: 1.2; }
section { border-top: 1px solid var(--secondary); padding: 16px 0; }
`;

export const component = (name: string, markup: string) =>
  `export default function ${name}() {\n  return ${markup};\n}\n`;

export const table = (name: string, fields: string[]) =>
  `${JSON.stringify({ name, properties: Object.fromEntries(fields.map((field) => [field, { type: 'string' }])) }, null, 2)}\n`;

export function smallApp({ name, id, tagline, description, published }: App): Contents {
  const title = name ?? id;
  const files: Files = new Map([
    ['Layout.jsx', component('Layout', '<div className="page" />')],
    ['components/Header.jsx', component('Header', `<header>${title}</header>`)],
    ['pages/Home.jsx', homePage(title, tagline ?? description ?? 'Welcome.')],
    ['styles.css', sheet()],
  ]);
  const contents: Contents = { files: new Map(), messages: [], versions: [] };
  saveVersion(contents, '', Date.now() - 30 * HOUR_MS);
  contents.files = files;
  contents.messages = [
    { role: 'user', content: `Build me "${title}". ${tagline ?? ''}`.trim() },
    { role: 'assistant', content: `**${title}** is ready. It has a start page and a header.` },
  ];
  if (published) contents.published = { version: 1, files: new Map(files) };
  return contents;
}

/** A change: how many hours ago it was made, the summary of its version, and the file it wrote. */
type Change = [hoursAgo: number, summary: string, path?: string, content?: string];

const page = (name: string) => [`pages/${name}.jsx`, homePage(name, 'Order ahead')] as const;
const outside = (kind: string, rest: string) => `MCP before ${kind}: ${rest}`;

/** Several changes within minutes, as made by another program that edits the app by MCP. */
const burst: Change[] = [
  ['pages/Menu.jsx', homePage('Menu', 'Rye, challah and rolls')],
  ['pages/Menu.jsx', homePage('Menu', 'Rye, challah, rolls and cakes')],
  ['pages/Pickup.jsx', homePage('Pickup', 'From 7 in the morning')],
  ['components/Basket.jsx', component('Basket', '<aside>Basket</aside>')],
  ['components/BreadCard.jsx', component('BreadCard', '<article />')],
  [
    'assets/logo.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><circle cx="4" cy="4" r="4"/></svg>\n',
  ],
  [
    'assets/oven.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path d="M0 0h8v8H0z"/></svg>\n',
  ],
  [
    'functions/sendReceipt.js',
    'export default async function sendReceipt(order) {\n  return { sent: order.id };\n}\n',
  ],
  ['entities/Order.json', table('Order', ['customer', 'bread', 'pickup'])],
  ['data/prices.csv', 'bread,price\r\nRye,24\r\nChallah,28\r\nRoll,4\r\n'],
  ['data/opening-hours.json', '{ "sunday": "7:00-19:00" }\n'],
  ['README.md', '# Order ahead\n\nCustomers order today and pick up tomorrow.\n'],
].map(([path = '', content = ''], at) => [29 - at / 40, outside('file write', path), path, content]);

const history: Change[] = [
  [200, '', ...page('Home')],
  [
    199.5,
    'Your app is live on its first page. Customers see the breads and the hours.',
    'styles.css',
    sheet(),
  ],
  [
    120,
    'I’ve added the pages for orders and thanks. Both follow the look of the start page.',
    ...page('Orders'),
  ],
  [
    119.9,
    '**Done.** The page after an order thanks the customer by name. `Thanks` is linked.',
    ...page('Thanks'),
  ],
  [98, outside('entity schema create', 'Bread'), 'entities/Bread.json', table('Bread', ['name'])],
  [97.9, outside('entity schema update', 'Bread'), 'entities/Bread.json', table('Bread', ['name', 'price'])],
  [97.8, outside('record mutation', 'Bread')],
  [
    76,
    outside('change set apply', 'new colors and a larger logo'),
    'styles.css',
    sheet({ primary: '#8a4b12' }),
  ],
  [75, 'MCP before file rename', 'components/Footer.jsx', component('Footer', '<footer>Herzl 12</footer>')],
  [74, 'MCP before AI update', 'components/Header.jsx', component('Header', '<header>Order ahead</header>')],
  [73, 'MCP before deploy hook', 'cron/reminders.js', 'export default () => {};\n'],
  [52, 'Before unpublishing the app'],
  [51, 'Before a platform fix: sign-in', 'lib/session.js', 'export const session = null;\n'],
  [50, '⏪ Before restoring an older version', 'Layout.jsx', component('Layout', '<div className="page" />')],
  [49, 'Before deleting the app', 'app.json', '{ "name": "Order ahead" }\n'],
  ...burst,
  [
    3,
    'Customers can now choose the hour of their pickup. The page shows which hours are still free.',
    'pages/Home.jsx',
    homePage('Order ahead', 'Order today, pick up tomorrow.', 'Rye · Challah · Rolls'),
  ],
];

/** What was said, and how many hours ago. */
const talks: [hoursAgo: number, asked: string, answered: string][] = [
  [
    200,
    'A page where my customers order bread for the next day',
    'Your app is live on its first page. Customers see the breads and the hours.',
  ],
  [
    120,
    'Add a page with all orders and one that says thanks',
    'I’ve added the pages for orders and thanks:\n\n- **Orders** lists what is due tomorrow\n- **Thanks** follows each order',
  ],
  [3, 'הלקוחות צריכים לבחור שעה', 'הלקוחות יכולים עכשיו לבחור שעת איסוף. הדף מציג אילו שעות עוד פנויות.'],
];

const saidBefore = (hoursAgo: number): BuildMessage[] =>
  talks
    .filter(([since]) => since > hoursAgo)
    .flatMap(([, asked, answered]) => [
      { role: 'user', content: asked },
      { role: 'assistant', content: answered },
    ]);

export function orderAhead(): Contents {
  const now = Date.now();
  const contents: Contents = { files: new Map(), messages: [], versions: [] };
  const oldOrder = '  { "bread": "Rye", "pickup": "07:30", "paid": true },\n';
  contents.files.set('data/old-orders.json', `[\n${oldOrder.repeat(18_800)}  null\n]\n`); // 1 MB
  for (const [hoursAgo, summary, path, content] of history) {
    contents.messages = saidBefore(hoursAgo);
    saveVersion(contents, summary, now - hoursAgo * HOUR_MS);
    if (path) contents.files.set(path, content ?? '');
  }
  contents.messages = saidBefore(0);
  contents.published = { version: 4, files: new Map(contents.versions[0]?.files) };
  return contents;
}
