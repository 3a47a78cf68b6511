// The screens that agents have made on the platform. Each screen opens in a signed-in window of its own.
import './background-tasks.css';
import type { AgentScreen } from '../../../../shared/records/panel.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { panelRow } from '../../../controls/panel-parts.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { iconEl } from '../../../look/icons.ts';
import { fill, h } from '../../../shared/h.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { closeWorkspace, openPanel, refreshWith } from '../../ground/layout/index.ts';
import { cardTitle } from './card-parts.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function openAgentScreens() {
  const own = qv2OfOpenBusiness();
  const list = panelList(screenRow, () => t('no_screens'));
  const { node, read } = panelRead({
    name: 'screens_title',
    content: list.node,
    load: () => own.listScreens(),
    paint: ({ screens }) => list.show(screens ?? []),
  });
  openPanel('screens_title').append(node);
  refreshWith(read);
  return read();
}

function screenRow() {
  const { row, text, actions } = panelRow(iconEl('chart', 16));
  // the button needs no handler, because its click reaches the row
  const control = actions.appendChild(h('button', { type: 'button' }, () => t('open')));
  row.classList.add('agent-screen');

  function update({ id, slug, title, updated_at }: AgentScreen) {
    fill(text, cardTitle(title || slug || id, updated_at));
    const open = () => qv2.openAuthed(`/agent-screens/${encodeURIComponent(slug || id)}`);
    row.onclick = async () => {
      if ((await oneWrite(control, open, { marks: false })) && row.isConnected) closeWorkspace();
    };
  }
  return { row, update };
}
