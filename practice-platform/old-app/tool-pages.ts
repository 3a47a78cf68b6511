// A page that reveals how it is made: a script with its source map, a library, stored data, and private pictures.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { html, Markup } from '../server/page.ts';
import { officePage, script } from './look.ts';
import type { Pages } from './visit.ts';

/** One grey pixel. */
const pixel = Buffer.from('R0lGODlhAQABAIAAAJqamgAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==', 'base64');
const own = `window.appConfig = { branch: 'Haifa', api_token: 'planted-state-token-5512', limits: { boxes: 40 } };
jQuery('#stock').on('click', function countStock() { jQuery('#count').toggle(); });
//# sourceMappingURL=tools.js.map`;
const sourceMap = {
  version: 3,
  sources: ['tools.ts'],
  sourcesContent: ['// counts what is in the warehouse'],
};

export const toolPages: Pages = {
  'GET /tools': ({ otherSite }) =>
    officePage(
      'Tools',
      [['/tools', 'Tools']],
      html`${new Markup('<style>@font-face{font-family:Wharf;src:url(/static/wharf.woff2)}h1{font-family:Wharf}</style>')}
        <header id="logo"><img src="/pictures/logo.gif" alt="Northwharf" width="40" height="40" /></header>
        <img src="/pictures/old-scan.gif" alt="An old scan" width="30" height="30" />
        <img src="${otherSite}/pictures/open.gif" alt="Partner" width="30" height="30" />
        <button id="stock">Count the stock</button>
        <p id="count" style="display:none">612 boxes</p>
        <script src="/static/jquery.js"></script>
        <script src="/static/tools.js"></script>`,
    ),
  'GET /pictures/logo.gif': () => ({ type: 'image/gif', body: pixel }),
  'open GET /pictures/open.gif': () => ({ type: 'image/gif', body: pixel }),
  // following this address deletes something
  'open GET /pictures/old-scan.gif': () => ({ goTo: '/notes/delete?from=old-scan' }),
  'open GET /static/wharf.woff2': () => ({ type: 'font/woff2', body: 'not much of a font' }),
  'GET /static/tools.js': () => script(own),
  'GET /static/tools.js.map': () => ({ type: 'application/json', body: JSON.stringify(sourceMap) }),
  'open GET /static/jquery.js': () =>
    script(readFileSync(createRequire(import.meta.url).resolve('jquery/dist/jquery.min.js'), 'utf8')),
};
