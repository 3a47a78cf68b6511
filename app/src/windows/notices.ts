// System notices that lead back into the main window.
import { cut } from '../shared/cut.ts';
import { shell } from '../shell/index.ts';
import { showMain } from './main-window.ts';

/** Title and body may be Markdown. A click shows the main window, then runs `onClick`. */
export function notify(title: string | undefined, body: string | undefined, onClick: () => void) {
  notifyAsWritten(plainNotificationText(title || 'Zevovozo'), plainNotificationText(body), () => {
    showMain();
    onClick();
  });
}

/** Where the system has no notices, nothing happens. */
export function notifyAsWritten(title: string, body: string, onClick: () => void) {
  void shell.desktop.notices.show({ title: cut(title, 80), body: cut(body, 180), onClick });
}

/** Far more than a notice shows. Some of the patterns below are slow on a long hostile text. */
const mostRead = 4000;

/** One line without Markdown's marks. */
export function plainNotificationText(text: unknown): string {
  return cut(String(text ?? '').replace(/```[^]*?```/g, ' '), mostRead)
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/^\s{0,3}(?:#{1,6}\s+|>\s?|[-*+]\s+(?=\S))/gm, '')
    .replace(/(\*\*|__)(.+?)\1/g, '$2')
    .replace(/(^|[^*\p{L}\p{N}_])\*(?!\s)([^*\n]+)\*(?![\p{L}\p{N}_])/gu, '$1$2')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();
}
