// The oldest part of the old application that the owner can capture: a Hebrew branch office, whose actual screens are
// inside a frame.
import { html } from '../server/page.ts';
import type { Pages } from './visit.ts';
import { officePage } from './look.ts';

const inFrame = (title: string, links: [string, string][], rows: string[]) => ({
  body: html`<!doctype html>
    <html lang="he" dir="rtl">
      <meta charset="utf-8" />
      <title>${title}</title>
      <h2>${title}</h2>
      <p>${links.map(([address, label]) => html`<a href="${address}">${label}</a> `)}</p>
      <ul>
        ${rows.map((row) => html`<li>${row}</li>`)}
      </ul>
    </html>`.text,
});

export const hebrewPages: Pages = {
  'GET /hebrew': () =>
    officePage(
      'סניף חיפה',
      [['/hebrew', 'ראשי']],
      html`<iframe src="/hebrew/work" title="עבודה" style="width:100%;height:600px;border:0"></iframe>`,
      'rtl',
    ),
  'GET /hebrew/work': () =>
    inFrame('הזמנות פתוחות', [['/hebrew/suppliers', 'ספקים']], ['קמח, 25 ק״ג', 'שמן זית, 5 ליטר', 'מלח ים']),
  'GET /hebrew/suppliers': () => inFrame('ספקים', [['/hebrew/work', 'הזמנות']], ['טחנת הצפון', 'מטעי הגליל']),
};
