// The rows of the three grids: capabilities, WhatsApp groups, outside connections.
import { joined } from '../../words/figures.ts';
import { h } from '../host/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import type { GridRow } from './grid.ts';
import type { Matrix } from './matrix.ts';
import { chooseHandler, isCapable, toggle, valueOf, type Staged } from './staged-changes.ts';
import { t } from './words.ts';

/** `staged` returns the unsaved changes. Call it each time: each save and each reload makes a new object. */
export function gridRows(matrix: Matrix, staged: () => Staged, changed: () => void) {
  const press = (change: () => void) => () => {
    change();
    changed();
  };

  function switchOf(table: () => Staged['grants'], row: string, key: string, held: boolean) {
    return {
      state: () => ({ isOn: valueOf(table(), row, key, held), isStaged: table()[row]?.[key] !== undefined }),
      press: press(() => toggle(table(), row, key, held)),
    };
  }

  const capabilities = matrix.capabilities.map(({ key, name, about, risk }): GridRow => {
    const mark = h('span.perm-risk', { class: risk, role: 'img', ariaLabel: t(`acc_perms_risk_${risk}`) });
    mark.dataset.tip = t(`acc_perms_risk_${risk}`);
    return {
      id: key,
      lead: mark,
      name,
      about,
      cell: (agent) => ({
        title: joined(agent.name, name),
        ...switchOf(() => staged().capabilities, agent.id, key, isCapable(matrix, agent.id, key)),
      }),
    };
  });

  const groups = matrix.groups.map(({ jid, name, size, number, host, handler }): GridRow => ({
    id: jid,
    name,
    about: joined(
      size > 0 && t('acc_perms_participants', { n: size }),
      !!number && t('acc_perms_number', { number: `\u2066${number}\u2069` }),
    ),
    cell(agent) {
      const isOff = !agent.mayHandleGroups;
      const isHost = agent.id === host ? `${agent.name} (${t('acc_perms_host')})` : agent.name;
      return {
        title: joined(isHost, isOff && t('acc_perms_not_routable'), name),
        isOff,
        state() {
          const wanted = staged().groups[jid];
          const isOn = (wanted ?? handler) === agent.id;
          return { isOn, isStaged: isOn && wanted !== undefined };
        },
        press: press(() => chooseHandler(staged(), jid, agent.id, handler)),
      };
    },
  }));

  const connections = matrix.connections.map(({ id, provider, label, covers, granted }): GridRow => ({
    id,
    lead: providerTile(provider),
    name: label || provider,
    about: joined(provider, covers),
    cell: (agent) => ({
      title: joined(agent.name, label || provider),
      ...switchOf(() => staged().grants, id, agent.id, granted.includes(agent.id)),
    }),
  }));

  const social = matrix.social.map(({ name, platform }, at): GridRow => ({
    id: `social-${at}`,
    lead: providerTile(platform),
    name,
    about: joined(platform, t('acc_perms_social_kind')),
    note: t('acc_perms_social_row'),
  }));

  return { capabilities, groups, connections: [...connections, ...social] };
}
