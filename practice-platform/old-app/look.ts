// The look of the old application that the owner can capture: a server-rendered office program of its time.
import { html, type Markup } from '../server/page.ts';
import type { Answer } from './visit.ts';

const style = `body{margin:0;font:14px/1.45 Verdana,Arial,sans-serif;color:#20303c;background:#f3f5f7}
header{display:flex;gap:24px;align-items:center;padding:10px 20px;background:#1f4e66;color:#fff}
header a{color:#fff;text-decoration:none}header strong{font-size:16px}nav{display:flex;gap:16px}
main{margin:20px;padding:16px 20px;background:#fff;border:1px solid #cdd6dc}h1{font-size:18px;margin:0 0 12px}
table{border-collapse:collapse;width:100%}th,td{padding:6px 10px;border-bottom:1px solid #e2e8ec;text-align:start}
th{background:#eaf0f3}a{color:#1c5f86}button,input,select{font:inherit;padding:5px 10px}form p{margin:8px 0}
.card{border:1px solid #d4dde3;padding:12px;margin:8px 0}`;

export type Link = [address: string, label: string];

export function officePage(title: string, links: Link[], content: Markup, dir = 'ltr'): Answer {
  const { text } = html`<!doctype html>
    <html lang="${dir === 'rtl' ? 'he' : 'en'}" dir="${dir}">
      <head>
        <meta charset="utf-8" />
        <title>${title} – Northwharf Wholesale</title>
        <link rel="icon" href="data:," />
        <link rel="stylesheet" href="/static/office.css" />
      </head>
      <body>
        <header>
          <strong>Northwharf Wholesale</strong>
          <nav>${links.map(([address, label]) => html`<a href="${address}">${label}</a>`)}</nav>
        </header>
        <main>
          <h1>${title}</h1>
          ${content}
        </main>
      </body>
    </html>`;
  return { body: text };
}

export const sheet: Answer = { type: 'text/css', body: style };
export const script = (body: string): Answer => ({ type: 'text/javascript', body });
