// A shop's small website with common faults, for agents to check. It is served here, or written into a folder.
import { extname } from 'node:path';
import type { Routes } from '../server/routes.ts';

const page = (title: string, content: string) =>
  `<!doctype html><title>${title}</title><link rel="stylesheet" href="shop.css"><h1>${title}</h1>\n${content}`;

export const smallWebsite: Record<string, string> = {
  'shop/shop.css':
    'body { font: 18px sans-serif; margin: 40px } .banner { width: 2400px; padding: 20px; background: wheat }',
  'shop/loaf.svg':
    '<svg xmlns="http://www.w3.org/2000/svg" width="160" height="80"><rect width="160" height="80" rx="40" fill="peru"/></svg>',
  'shop/index.html': page(
    'Fresh bread',
    `<p>Rye, spelt and חלה.</p><img src="loaf.svg"><img src="cake.png" alt="A cake">
    <div id="offer" class="banner wide">Two loaves for the price of one</div>
    <script>fetch('prices.json'); console.error('The basket is missing')</script>`,
  ),
  'shop/curious.html': page(
    'Curious',
    `<script>fetch('../takings.txt').then((answer) => answer.text()).then((text) => document.body.append(text), () => {})</script>`,
  ),
  'shop/leaving.html': page('Leaving', `<script>location.href = 'https://elsewhere.example/'</script>`),
  'takings.txt': 'Takings of the week: 4,200',
};

const types: Record<string, string> = { '.html': 'text/html', '.css': 'text/css', '.svg': 'image/svg+xml' };

export const smallWebsiteRoutes: Routes = {
  'GET /practice/website/{name*}': ({ ids: { name = '' } }) => {
    if (!Object.hasOwn(smallWebsite, name)) return { status: 404, body: 'No such page' };
    const type = `${types[extname(name)] ?? 'text/plain'}; charset=utf-8`;
    return { headers: { 'content-type': type }, body: smallWebsite[name] };
  },
};
