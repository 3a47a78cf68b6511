// Pages that a capture can't simply save. None of them may end the capture.
import { html } from '../server/page.ts';
import type { Pages } from './visit.ts';
import { officePage, type Link } from './look.ts';

/** A small group of links: a good page, the bad one, and another good one. */
const around = (bad: string): Link[] => [
  [`/trouble/${bad}`, 'Start'],
  [`/bad/${bad}`, 'Look here'],
  [`/trouble-after/${bad}`, 'Afterwards'],
];

export const badPages: Pages = {
  'GET /trouble/{id}': (_visit, bad) =>
    officePage('Before', around(bad), html`<p>The next page is in trouble.</p>`),
  'GET /trouble-after/{id}': (_visit, bad) =>
    officePage('Afterwards', around(bad), html`<p>This one is fine again.</p>`),
  'GET /bad/blank': () => ({ body: '<!doctype html><title>Blank</title><div id="root"></div>' }),
  'GET /bad/spinner': () =>
    officePage(
      'Loading',
      [],
      html`<div class="spinner" aria-busy="true" style="width:40px;height:40px">…</div>`,
    ),
  'GET /bad/password': () =>
    officePage(
      'Change your password',
      [],
      html`<form method="post" action="/bad/password">
        <input type="password" name="new" /><button>Save</button>
      </form>`,
    ),
  'GET /bad/silent': () => ({ never: true }),
  'GET /bad/elsewhere': ({ otherSite }) => ({ goTo: `${otherSite}/other/frame` }),
};
