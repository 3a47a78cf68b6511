// Replaces the script with which the avatars' provider shows an avatar on a website. Also serves a small website at
// another address, into which the owner can paste an avatar's embed code.
import { html, Markup, onPress } from '../server/page.ts';
import type { Routes } from '../server/routes.ts';

const SITE = '/practice/avatars/website';

/**
 * Defines the element that an avatar's embed code uses, with its attributes, method and events. The element reports
 * calls to the platform.
 */
const player = `(() => {
  const platform = new URL(document.currentScript.src).origin;
  window.playerLoads = (window.playerLoads ?? 0) + 1;
  if (customElements.get('tavus-embed')) return;
  class Player extends HTMLElement {
    connectedCallback() {
      const { customization } = JSON.parse(this.getAttribute('override-config') || '{}');
      this.innerHTML = '<div style="display:grid;place-content:center;height:100%;background:#222b45;color:#fff;font:16px system-ui;text-align:center"><b></b><span></span></div>';
      this.words = customization;
      this.say('idle', customization?.preview?.title);
      setTimeout(() => this.tell('ready'));
    }
    say(mode, text) {
      this.dataset.mode = mode;
      this.querySelector('b').textContent = text ?? '';
    }
    tell(name, detail) {
      this.dispatchEvent(new CustomEvent('tavus:' + name, { detail }));
    }
    async startConversation() {
      this.say('talking', '…');
      this.tell('conversation-started');
      const address = platform + '/avatar/' + this.getAttribute('deployment-id') + '/calls';
      await fetch(address, { method: 'POST' });
      this.say('talking', 'In a call');
    }
    endConversation() {
      this.say('idle', this.words?.after_call?.title);
      this.tell('mode-change', { mode: 'idle' });
    }
  }
  customElements.define('tavus-embed', Player);
})();`;

export function playerRoutes(): Routes {
  let pasted = '';
  return {
    'GET /practice/avatars/player.js': () => ({
      headers: { 'content-type': 'text/javascript', 'cache-control': 'no-store' },
      body: player,
    }),
    [`GET ${SITE}`]: () => ({
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: html`<!doctype html>
        <html lang="en">
          <meta charset="utf-8" />
          <meta name="viewport" content="width=device-width" />
          <link rel="icon" href="data:," />
          <title>Olive Street Bakery</title>
          <body style="margin:0 auto;padding:24px;max-width:1000px;font:16px/1.5 system-ui">
            <h1>Olive Street Bakery</h1>
            ${new Markup(pasted)}
            <form method="post" style="display:grid;gap:8px;margin-block:32px">
              <textarea name="code" rows="4" aria-label="Code for this page">${pasted}</textarea>
              <button>Show it on this page</button>
            </form>
          </body>
        </html>`.text,
    }),
    [`POST ${SITE}`]: onPress(({ code = '' }) => {
      pasted = code;
      return SITE;
    }),
  };
}
