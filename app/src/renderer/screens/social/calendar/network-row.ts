// A network's row of the calendar, with the accounts on which its posts are published.
import { iconEl } from '../../../look/icons.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h } from '../../host/index.ts';
import { accountPicture, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { t } from '../words.ts';

export function networkRow(hub: Hub, platform: string) {
  const about = h('.gantt-network', { role: 'rowheader', ariaLabel: networkLabel(platform) });
  const row = h('.gantt-row', { role: 'row' });
  const whenOther = whenDifferent();
  return {
    row,
    about,
    update() {
      const accounts = hub.accounts(platform);
      const isKnown = !!hub.state.accounts;
      whenOther([accounts, isKnown], () => {
        const [first] = accounts;
        const own =
          accounts.length > 1
            ? h(
                'span.gantt-accounts',
                { dataset: { tip: t('gantt.accounts', { n: accounts.length }) } },
                accounts.slice(0, 3).map((account) => accountPicture(account, { size: 18, badge: false })),
                h('span.ns-faint', t('gantt.accounts', { n: accounts.length })),
              )
            : first
              ? h(
                  'span.gantt-accounts',
                  accountPicture(first, { size: 18, badge: false }),
                  h('bdi.ns-faint', first.display_name || first.username),
                )
              : isKnown &&
                h(
                  'button.ghost.tiny-btn',
                  {
                    type: 'button',
                    tabIndex: -1,
                    ariaLabel: t('acc.connectTo', { p: networkLabel(platform) }),
                    dataset: { tip: t('gantt.notConnected') },
                    onclick: () => hub.openSheet('accounts', undefined),
                  },
                  iconEl('plug', 14),
                  h('span', t('connect')),
                );
        fill(
          about,
          h(
            'span.gantt-name',
            networkTile(platform, { size: 20, title: '' }),
            h('b', networkLabel(platform)),
          ),
          own,
        );
      });
    },
  };
}
