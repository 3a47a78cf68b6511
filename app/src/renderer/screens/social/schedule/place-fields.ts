// The choices of a network, an account and a format.
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, h, repaint, type Child } from '../../host/index.ts';
import { accountPicture, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { FORMATS } from '../limits/catalog.ts';
import { named, t } from '../words.ts';
import type { Planning } from './planning.ts';

export function placeFields(hub: Hub, post: Planning, mayChange: boolean) {
  const networks = h('fieldset.hub-picker');
  const accounts = h('fieldset.hub-picker');
  const formats = h('fieldset.hub-picker');
  const whenOther = { networks: whenDifferent(), accounts: whenDifferent(), formats: whenDifferent() };

  const choice = (isChosen: boolean, choose: () => void, label: Child, refusal = '') =>
    h(
      'button.ns-chip',
      {
        type: 'button',
        ariaPressed: String(isChosen),
        disabled: !mayChange || !!post.state.phase || !!refusal,
        dataset: { tip: refusal || undefined },
        onclick: choose,
      },
      label,
    );

  /** Opens the accounts over this sheet, which keeps what was written. */
  const connect = () => hub.openSheet('accounts', { staysHere: true });

  return {
    nodes: [networks, accounts, formats],
    show() {
      const { offered, network, account, format, refusals } = post.where();
      const { phase } = post.state;
      const kind = post.kind();
      const own = hub.accounts(network);
      const p = networkLabel(network);
      accounts.hidden = formats.hidden = !network;

      whenOther.networks([offered, network, kind, phase], () =>
        repaint(networks, () => [
          h('legend', t('sched.platform')),
          offered.length
            ? h(
                '.hub-chips',
                offered.map((id) =>
                  choice(id === network, () => post.chooseNetwork(id), [
                    networkTile(id, { size: 18, title: '' }),
                    networkLabel(id),
                  ]),
                ),
              )
            : h('p', t('sched.noPlatform', { k: named('kinds', kind ?? 'video') })),
        ]),
      );
      whenOther.accounts([own, account, p, phase], () =>
        repaint(accounts, () => [
          h('legend', t('account')),
          own.length > 0 &&
            h(
              '.hub-chips',
              own.map((one) =>
                choice(one.id === account, () => post.chooseAccount(one.id), [
                  accountPicture(one, { size: 20, badge: false }),
                  h('bdi', one.display_name || one.username),
                  one.isLost && badge(t('acc.reconnect'), 'warn'),
                ]),
              ),
            ),
          own.every(({ isLost }) => isLost) &&
            h(
              'p',
              t('sched.notConnected', { p }),
              ' · ',
              h(
                'button.hub-link',
                { type: 'button', disabled: !!phase, onclick: connect },
                t('connectAccount'),
              ),
            ),
        ]),
      );
      whenOther.formats([refusals, format, phase], () => {
        const first = refusals.find(Boolean);
        repaint(formats, () => [
          h('legend', t('type')),
          h(
            '.hub-chips',
            FORMATS.map((one, at) =>
              choice(one === format, () => post.chooseFormat(one), named('formats', one), refusals[at]),
            ),
          ),
          first && h('p.ns-faint', first),
        ]);
      });
    },
  };
}
