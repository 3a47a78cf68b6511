// The editor's tab for what the avatar has done: visitors' requests, or its conversations.

import { h } from '../../host/index.ts';
import { buttons } from '../editor/controls.ts';
import type { Editor } from '../editor/editor.ts';
import { t } from '../words.ts';
import { conversationsPanel } from './conversations.ts';
import { requestsPanel } from './requests.ts';

const panels = { requests: requestsPanel, conversations: conversationsPanel };
type View = keyof typeof panels;

export function activityTab({ library, open, redraw }: Editor) {
  let view: View = 'requests';
  /** The panel on display. It is reused until the owner chooses another one, so that a redraw reads nothing again. */
  let shown: { key: string; node: HTMLElement } | undefined;
  return {
    draw() {
      const { id } = open().avatar;
      const key = `${view} ${id}`;
      if (shown?.key !== key) shown = { key, node: panels[view](library, id) };
      return [
        buttons(
          t('a:interactionCopy.activity'),
          [
            ['requests', t('a:interactionCopy.activity')],
            ['conversations', t('a:interactionCopy.conversations')],
          ],
          view,
          (next) => {
            [view, shown] = [next, undefined];
            redraw();
          },
        ),
        h('div', shown.node),
      ];
    },
  };
}
