// Parts shared by the three panes of the mailbox.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { mailHue, mailInitial } from './mail-text.ts';

const MAIL_GLYPHS = {
  inbox: 'inbox',
  dot: 'dot',
  send: 'send',
  stack: 'mail',
  archive: 'archive',
  reply: 'reply',
  forward: 'forward',
  agent: 'person',
  pen: 'edit',
  back: 'chevron',
  clip: 'clip',
};

export type Glyph = keyof typeof MAIL_GLYPHS;

export function mailGlyph(name: Glyph, size = 16) {
  const icon = iconEl(MAIL_GLYPHS[name], size);
  icon.classList.toggle('mirrored', ['back', 'reply', 'forward', 'send'].includes(name));
  return icon;
}

export const mailButton = (className: string, glyph: Glyph, label: () => string, onClick: () => unknown) =>
  fill(button(className, undefined, onClick), mailGlyph(glyph), label);

export const mailAvatar = (mail: MailMessage) =>
  h(
    'span.avatar.mail-avatar',
    { ariaHidden: 'true', style: { '--hue': `${mailHue(mail)}` } },
    mailInitial(mail),
  );

/** The content of the reading pane. Made once for each email or form that is opened, so that typed text stays. */
export interface Reading {
  node: HTMLElement;
  /** Called after every change of the mailbox's state. */
  update(): void;
  /** Called when the content has just been added to the page. */
  focus?(): void;
}
