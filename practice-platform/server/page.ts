// Helpers for the practice platform's own pages, and the check of who may press their buttons.
import { Refusal, type Call, type Reply } from './routes.ts';

export class Markup {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type Insert = string | Markup | Markup[];

/** Escapes everything inserted into the markup, except other markup. */
export function html(parts: TemplateStringsArray, ...inserts: Insert[]) {
  return new Markup(String.raw({ raw: parts }, ...inserts.map(written)));
}

function written(insert: Insert): string {
  if (insert instanceof Markup) return insert.text;
  if (Array.isArray(insert)) return insert.map(written).join('');
  return insert.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Runs `act` for a pressed button, then shows the page whose path it returns. Refuses forms from other sites. */
export function onPress(act: (fields: Record<string, string | undefined>) => string | void) {
  return ({ headers, body }: Call): Reply => {
    const { host = '', origin } = headers;
    const isOwnPage =
      /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host) && (!origin || origin === `http://${host}`);
    if (!isOwnPage) throw new Refusal(403, 'Only a page of the practice platform may ask this');
    return { status: 303, headers: { location: act(body as Record<string, string | undefined>) ?? '/' } };
  };
}

export function page(title: string, content: Markup): Reply {
  const { text } = html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <link rel="icon" href="data:," />
      <title>${title}</title>
      <style>
        :root {
          color-scheme: light dark;
          --line: color-mix(in srgb, CanvasText 15%, Canvas);
        }
        body {
          max-inline-size: 720px;
          margin: 40px auto;
          padding-inline: 24px;
          font:
            14px/1.5 Inter,
            system-ui,
            sans-serif;
        }
        h1 {
          font-size: 20px;
        }
        h2 {
          margin-block: 32px 12px;
          padding-block-start: 16px;
          border-block-start: 1px solid var(--line);
          font-size: 14px;
        }
        form {
          display: flex;
          flex-wrap: wrap;
          gap: 8px 12px;
          align-items: center;
          margin-block: 8px;
        }
        button,
        select,
        textarea,
        input:not([type='checkbox']) {
          padding: 6px 12px;
          border: 1px solid var(--line);
          border-radius: 6px;
          background: Canvas;
          color: CanvasText;
          font: inherit;
        }
        textarea {
          flex: 1 0 90%;
          font-family: monospace;
        }
        button:hover {
          background: var(--line);
        }
        td {
          padding-inline-end: 16px;
          overflow-wrap: anywhere;
        }
      </style>
      <h1>${title}</h1>
      ${content}
    </html>`;
  return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: text };
}
