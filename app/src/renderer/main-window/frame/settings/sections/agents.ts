import type { AutoApproveRule } from '../../../../../shared/records/owner-settings.ts';
import { confines } from '../../../../../shared/records/permission.ts';
import { iconButton } from '../../../../controls/icon-button.ts';
import { oneWrite } from '../../../../controls/one-write.ts';
import { el } from '../../../../shared/element.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { replaceRows } from '../../../../shared/replace-rows.ts';
import { isolate } from '../../../../words/isolate.ts';
import { isWordKey, t, tf } from '../../../../words/lookup.ts';
import { onPolicyChanged, policy, refreshPolicy, takePolicy } from '../../../ground/policy/index.ts';
import { capabilitySwitches } from '../../../panels/permissions/index.ts';
import { isSettingsOpen } from '../leave.ts';
import { ownCalls, reading } from '../read-state.ts';
import { focusWithin, row, showReadState, type Row } from '../row.ts';

export function agentRows(): Row[] {
  return [
    companyRow(),
    row({
      label: 'permissions_title',
      about: 'set_permissions_desc',
      leads: { id: 'settings-permissions', to: 'btn-permissions' },
    }),
    confineRow(),
    standingApprovalsRow(),
    ...capabilityRows(),
  ];
}

function companyRow() {
  const identity = reading(() => ownCalls().settingsIdentity());
  return row({
    label: 'set_company',
    search: ['set_company_desc'],
    reads: identity,
    says: {
      id: 'settings-company-desc',
      text: ({ emailDomain }) =>
        tf('set_company_desc', { domain: emailDomain }).replace(`@${emailDomain}`, isolate),
    },
    field: {
      id: 'settings-company',
      maxLength: 120,
      refusal: 'set_company_latin',
      text: ({ companyName }) => companyName,
      write: async (name) => identity.take(await ownCalls().settingsSetIdentity(name)),
    },
  });
}

function confineRow() {
  const confinement = () => ({
    isOn: policy()?.confine === true,
    hasFolders: policy()?.folders.some(confines) ?? false,
  });
  const confine = reading(() => refreshPolicy().then(confinement));
  onPolicyChanged(() => confine.take(confinement()));
  return row({
    label: 'perm_confine_label',
    about: 'perm_confine_hint',
    reads: confine,
    status: { text: ({ isOn, hasFolders }) => (isOn && !hasFolders ? t('perm_confine_not_yet') : '') },
    toggle: {
      id: 'settings-confine',
      isOn: ({ isOn }) => isOn,
      write: async (isOn) => takePolicy(await qv2.permissionsSetConfine(isOn)),
    },
  });
}

function standingApprovalsRow() {
  const rules = reading(() => ownCalls().settingsAutoApprove());
  // reads the rules again, because the platform sends the names of the tools in the owner's language
  window.addEventListener('desktop-language-change', () => isSettingsOpen() && void rules.readAgain());
  const keyOf = ({ tool, agentId }: AutoApproveRule) => `${tool} ${agentId}`;

  function entry(rule: AutoApproveRule, element: HTMLElement) {
    async function takeBack() {
      await ownCalls().settingsRemoveAutoApprove(rule);
      const hadFocus = element.contains(document.activeElement);
      rules.take(rules.value()?.filter((other) => keyOf(other) !== keyOf(rule)) ?? []);
      if (hadFocus) focusWithin(element);
    }
    const tool = el('bdi', '', () => rule.label || t('approval_title'));
    tool.dataset.tip = rule.tool;
    tool.dataset.rowName = '';
    const whose = () => (rule.scope === 'all' ? t('all_agents') : rule.agentName || rule.agentId);
    const remove = iconButton(
      'trash',
      () => t('remove'),
      () => oneWrite(remove, takeBack),
      15,
    );
    const item = el('li');
    item.dataset.rule = keyOf(rule);
    item.append(tool, el('bdi', 'muted', whose), remove);
    return item;
  }

  return row({
    label: 'set_auto_approve',
    about: 'set_auto_approve_desc',
    wide: true,
    reads: rules,
    fill({ row: element, slot }) {
      const list = slot.appendChild(el('ul'));
      list.id = 'settings-auto-approve';
      return (known) => {
        const entries = known.map((rule) => entry(rule, element));
        if (!entries.length) entries.push(el('li', 'muted', () => t('set_auto_approve_none')));
        replaceRows(list, entries, 'rule');
      };
    },
  });
}

function capabilityRows(): Row[] {
  const { rows, paintCapabilities } = capabilitySwitches();
  const capabilities = reading(paintCapabilities);
  return rows.map((element) => {
    showReadState(element, capabilities);
    const label = `capability_${element.dataset.capability}`;
    return { element, keys: [label, `${label}_hint`, 'capabilities_title'].filter(isWordKey) };
  });
}
