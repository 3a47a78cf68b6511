// The dialog that adds an agent to the open business.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { showDialog } from '../../../controls/dialogs.ts';
import { labelled } from '../../../controls/fields.ts';
import { refusalOf } from '../../../controls/refusal.ts';
import { el } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { localize } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { isDialogOpen } from '../../ground/layout/index.ts';
import { stillHere } from '../../ground/place/index.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { selectAgent } from '../conversations/index.ts';
import { formDialog } from './form-dialog.ts';
import { listAgent, loadSidebar } from './roster.ts';
import { createWizard } from './wizard/wizard.ts';
import { t } from './wizard/words.ts';

export { words } from './wizard/words.ts';

/**
 * Opens the dialog that creates an agent. With `managerId`, the new agent reports to that manager. Resolves when the
 * dialog has closed.
 */
export async function openCreateAgent({ managerId = '' } = {}): Promise<void> {
  if (isDialogOpen()) return;
  const { dialog, fields, actions, say, action, holds } = formDialog(
    { title: () => t('create_agent_title') },
    'create-agent',
  );
  const name = Object.assign(el('input'), { id: 'new-agent-name', dir: 'auto', autocomplete: 'off' });
  const role = Object.assign(el('textarea'), { id: 'new-agent-role', dir: 'auto', rows: 6 });
  const wizard = createWizard({ say, action }, name, role);
  fields.append(
    labelled(
      () => t('agent_name_label'),
      localize(name, () => t('create_name_placeholder'), 'placeholder'),
    ),
    labelled(
      () => t('agent_role_label'),
      localize(role, () => t('create_role_placeholder'), 'placeholder'),
    ),
    ...wizard.nodes,
  );
  const go = action(
    'primary',
    () => t('create_agent_go'),
    () => kept.send(create),
    { sends: true },
  );
  actions.append(go);
  name.onkeydown = onEnter(() => go.click());
  const kept = holds({
    ...panelCopy('create_agent_title', 'agent'),
    fields: { name, role, persona: wizard.persona },
  });

  async function create() {
    if (!name.value.trim()) {
      say(() => t('create_need_name'));
      return name.focus();
    }
    const here = stillHere('business');
    const own = qv2OfOpenBusiness();
    const tellRefusal = refusalOf(() => t('create_agent_title'));
    localize(go, () => t('creating'));
    const { id } = await own
      .createAgent({ name: name.value.trim(), role: role.value.trim(), persona: wizard.persona.get() })
      .finally(() => localize(go, () => t('create_agent_go')));
    const refusal = id && managerId && (await putUnder(own, managerId, id));
    kept.end();
    const isAwaited = dialog.open;
    dialog.close();
    // the agent exists even if its manager couldn't be set: the dialog closes, or a second try would create another one
    if (refusal)
      void tellRefusal(
        refusal,
        () => t('manager_not_set', { name: inOwnDirection(name.value.trim()) }),
        () => t('manager_not_set_hint'),
      );
    if (here()) {
      if (id && isAwaited) {
        // opens the agent at once: once the list of agents was read again, the owner may be writing to another agent
        listAgent({ id, name: name.value.trim(), role: role.value.trim() });
        void selectAgent(id);
      }
      await loadSidebar({ quiet: true, isShown: true });
    }
  }

  await showDialog(dialog);
}

/** Makes the agent report to this manager. Resolves to the failure, or to null if it worked. */
const putUnder = (own: BusinessCalls, managerId: string, agentId: string) =>
  own.setAgentManager(agentId, managerId).then(
    () => null,
    (failure: unknown) => failure,
  );
