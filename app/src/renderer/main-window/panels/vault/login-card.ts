// The card of a saved login. A login consists of several secrets, so a change takes several requests, and any may fail.
import type { CloudSecret } from '../../../../shared/records/connection.ts';
import { grantEditor, shareButton, type GrantEditor } from '../../../controls/grant-editor.ts';
import { askingButton, panelCard } from '../../../controls/panel-card.ts';
import { literal } from '../../../controls/panel-parts.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { isolate } from '../../../words/isolate.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { state } from '../../ground/window-state.ts';
import { agentsOf, flawOf, handlesOf, loginsOf, type VaultLogin } from './login-rules.ts';
import { t } from './words.ts';

export const readLogins = async (own = qv2OfOpenBusiness()) => loginsOf((await own.listSecrets()).secrets);

export const namesOf = (secrets: CloudSecret[]) => secrets.map(({ name }) => isolate(name)).join(', ');

export function loginCard(login: VaultLogin, readAgain: () => Promise<void>): LiveRow<VaultLogin> {
  const { row, actions, show } = panelCard(h('p.panel-row-line', literal(handlesOf(login.id))));
  // the warnings stand below the buttons, so that the buttons stay under the pointer
  const flaw = h('p.panel-row-line.warn');
  const willDelete = h('p.panel-row-line.bad.login-will-delete');
  const notDeleted = h('p.panel-row-line.bad', { role: 'alert' });
  let editor: GrantEditor | undefined;

  /** Shares the login with an agent, or ends that. First reads which agents have it, as other views change that too. */
  async function share(agentId: string, isWanted: boolean) {
    const own = qv2OfOpenBusiness();
    let latest: VaultLogin | undefined;
    try {
      latest = (await readLogins(own)).find(({ id }) => id === login.id);
      if (!latest) throw new Error('login not found');
      for (const secret of latest.secrets) {
        const next = withOrWithout(secret.agent_ids ?? [], agentId, isWanted);
        await own.setSecretGrants(secret.id, next);
        secret.agent_ids = next;
      }
    } finally {
      // shows the new grants at once: `readAgain` may fail, or an older answer may have been shown meanwhile
      if (latest) update(latest);
      await readAgain();
    }
  }

  async function remove() {
    const own = qv2OfOpenBusiness();
    const failed: { secret: CloudSecret; failure: unknown }[] = [];
    fill(notDeleted);
    for (const secret of login.secrets)
      await own.deleteSecret(secret.id).catch((failure: unknown) => failed.push({ secret, failure }));
    await readAgain();
    if (!failed.length) return;
    const names = namesOf(failed.map(({ secret }) => secret));
    fill(notDeleted, () => `${t('vault_not_deleted', { names })} ${friendlyError(failed[0]?.failure)}`);
  }

  function openSecretGrants() {
    const switches = h('div');
    const team = panelRead({
      content: switches,
      load: readTeam,
      paint: () => fill(switches, secretGrants()),
    });
    void team.read();
    return team.node;
  }

  function secretGrants() {
    editor = grantEditor({
      agents: state.roster.agents.map(({ agent }) => agent),
      granted: agentsOf(login),
      save: (_all, agentId, isWanted) => share(agentId, isWanted),
      held: () => agentsOf(login),
    });
    return editor.node;
  }

  const removal = askingButton(
    'ghost',
    () => t('remove'),
    () => t('vault_remove_ask'),
    remove,
  );
  removal.ariaDescribedByElements = [willDelete];
  actions.append(shareButton(row, openSecretGrants), removal);
  row.append(h('.login-notes', willDelete, notDeleted, flaw));

  function update(latest: VaultLogin) {
    login = latest;
    const flawKey = flawOf(login);
    show({ icon: 'lock', title: login.id });
    localize(flaw, () => (flawKey ? t(flawKey) : '')).hidden = !flawKey;
    localize(willDelete, () => t('vault_will_delete', { names: namesOf(login.secrets) }));
    editor?.show(agentsOf(login));
  }
  return { row, update };
}
