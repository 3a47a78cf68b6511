// Draws the card that shows the capture's progress on the captured page. The card is never part of a capture.
import { READOUT } from './shared/deep.ts';

interface HudData {
  screens?: number;
  queued?: number;
  overlays?: number;
  network?: number;
  blocked?: number;
  sealed?: boolean;
  percent?: number;
  eta?: string;
  current?: string;
  log?: (string | { text: string; warn?: boolean })[];
  hidden?: boolean;
}

/** The element with the progress card, whose content only the JavaScript context that drew it can reach. */
type Readout = HTMLElement & { __root?: ShadowRoot };

const PLACE =
  'all:initial;position:fixed;z-index:2147483647;inset-block-end:16px;inset-inline-start:16px;display:block';
const STYLE = `.card{direction:rtl;width:268px;box-sizing:border-box;padding:12px;border-radius:12px;background:#14181d;color:#eef2f5;font:13px/1.45 system-ui,sans-serif;box-shadow:0 8px 28px #0006}
.card[hidden]{display:none}header,.counts,footer{display:flex;align-items:center;gap:8px}.title{flex:1;font-weight:600}
.dot{width:8px;height:8px;border-radius:50%;background:#3ecf8e;animation:beat 1.6s infinite}@keyframes beat{50%{opacity:.35}}
@media (prefers-reduced-motion:reduce){.dot{animation:none}}
.screens{font-size:28px;font-weight:650}.bar{height:4px;margin:6px 0;border-radius:2px;background:#2b323a;overflow:hidden}.fill{height:100%;background:#3ecf8e}
.counts span{flex:1}.seal{margin:6px 0;color:#f2b84b}.seal.on{color:#3ecf8e}.current{direction:ltr;text-align:left;opacity:.75}
.current,.line{overflow:hidden;white-space:nowrap;text-overflow:ellipsis}.line.warn{color:#f2b84b}
button{flex:1;margin-top:8px;padding:6px;border:0;border-radius:7px;background:#2b323a;color:inherit;font:inherit;cursor:pointer}button.stop{background:#7d2b33}`;

function part(root: ParentNode, name: string, text = '', tag = 'div'): HTMLElement {
  const node = document.createElement(tag);
  node.className = name;
  node.textContent = text;
  root.append(node);
  return node;
}

/** Tells the crawler that a button of the card was pressed. Works only if the crawler runs as a browser extension. */
function ask(type: 'pause' | 'stop') {
  const { chrome } = globalThis as unknown as {
    chrome?: { runtime?: { sendMessage?(message: { type: string }): unknown } };
  };
  chrome?.runtime?.sendMessage?.({ type });
}

function draw(): Readout {
  const readout: Readout = document.createElement(READOUT);
  readout.setAttribute('data-qve2-hud', '1');
  readout.style.cssText = PLACE;
  const root = readout.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  root.adoptedStyleSheets = [sheet];
  const card = part(root, 'card');
  const header = part(card, '', '', 'header');
  part(header, 'dot');
  part(header, 'title', 'סורק את המערכת');
  part(header, 'eta');
  part(card, 'screens');
  part(card, '', 'מסכים נקלטו');
  part(part(card, 'bar'), 'fill');
  const counts = part(card, 'counts');
  for (const [name, caption] of [
    ['queued', 'בתור'],
    ['overlays', 'חלונות'],
    ['network', 'רשת'],
  ] as const) {
    const count = part(counts, '', `${caption} `, 'span');
    part(count, name, '', 'b');
  }
  for (const name of ['seal', 'current', 'log']) part(card, name);
  const footer = part(card, '', '', 'footer');
  part(footer, 'pause', 'השהה', 'button').onclick = () => ask('pause');
  part(footer, 'stop', 'עצור', 'button').onclick = () => ask('stop');
  (document.body ?? document.documentElement).append(readout);
  readout.__root = root;
  return readout;
}

export function swHud(data: HudData = {}): { ok: boolean } {
  const { sealed = false, blocked = 0, percent = 0, log = [], hidden = false } = data;
  const readout: Readout = document.querySelector<Readout>(READOUT) ?? draw();
  const root = readout.__root;
  if (!root) return { ok: false };
  const at = (name: string) => root.querySelector<HTMLElement>(`.${name}`)!;
  for (const name of ['screens', 'queued', 'overlays', 'network'] as const)
    at(name).textContent = String(data[name] ?? 0);
  for (const name of ['eta', 'current'] as const) at(name).textContent = data[name] ?? '';
  at('fill').style.width = `${Math.min(100, Math.max(2, percent))}%`;
  at('seal').classList.toggle('on', sealed);
  at('seal').textContent = sealed
    ? `🛡 הרשת אטומה · ${blocked} כתיבות נחסמו`
    : '⚠ ללא אטימה — פקדים שעלולים לכתוב לא נלחצים';
  at('log').replaceChildren();
  for (const line of log.slice(-3)) {
    const { text, warn = false } = typeof line === 'string' ? { text: line } : line;
    part(at('log'), warn ? 'line warn' : 'line', text);
  }
  at('card').hidden = hidden;
  return { ok: true };
}

export function swHudVisible(on: boolean): boolean {
  const readout = document.querySelector<HTMLElement>(READOUT);
  if (readout) readout.style.visibility = on ? 'visible' : 'hidden';
  return readout !== null;
}
