// The "Connections" tab of an agent's settings: its mailbox, WhatsApp and services.
import { fill, h } from '../../shared/h.ts';
import { CONN, connectionsRead } from '../live-model/agent-connections.ts';
import type { Agent } from '../live-model/records.ts';
import { ico } from '../page/icons.ts';
import { enc, str } from '../page/text.ts';
import { waButton } from '../whatsapp/index.ts';
import { t } from '../words/words.ts';
import { AGS, recordRead } from './settings-state.ts';

export function connectionsTab({ id }: Agent): HTMLElement {
  const tab = h('.ag-connections');
  const whatsApp = waButton(() => id);
  // close the settings first, because the WhatsApp dialog opens in their place
  whatsApp.addEventListener('click', AGS.close, { capture: true });
  function draw() {
    const mail = str(AGS.full?.email_address);
    const known = CONN.by.get(id) ?? [];
    const notes = CONN.at ? t('cn_none') : t(CONN.failed ? 'wt_loadFail' : 'wt_loading');
    fill(
      tab,
      mail && row(t('cn_mail'), h('span', { dir: 'ltr' }, mail)),
      row(t('cn_wa'), t('cn_waHint'), whatsApp),
      h('h3', t('cn_services')),
      known.length
        ? known.map(({ label, service }) => row(label || service, label !== service && label ? service : ''))
        : h('p.muted', notes),
      h(
        'footer.sheet-foot',
        h(
          'a',
          { href: `/agents?agent=${enc(id)}&tab=connections`, target: '_blank', rel: 'noopener' },
          t('cn_add'),
          ico('ext'),
        ),
      ),
    );
  }
  draw();
  for (const news of [connectionsRead, recordRead]) {
    const stop = news.add(() => (tab.isConnected ? draw() : stop()));
  }
  return tab;
}

const row = (title: string, ...more: (HTMLElement | string)[]) =>
  h('.ag-row', h('b', { dir: 'auto' }, title), h('small.muted', ...more));
