/** The owner's plan, invitations, and the switches for agents' optional capabilities, such as the sandbox. */
import { listCapabilities, switchCapability } from '../local-actions/capability-changes.ts';
import { inviteCard, planSummary } from '../platform/account-cards.ts';
import { messageAddress, shareAddress } from '../settings/share-targets.ts';
import { shell } from '../shell/index.ts';
import { answer } from './registry.ts';

export function registerPreferenceChannels() {
  answer('account:plan', planSummary);
  answer('account:referral', inviteCard);
  answer('app:open-share', async (target, text, link, subject) => {
    const address = shareAddress(target, { text, link, subject });
    return begin(target, address);
  });
  answer('app:share-message', (target, message) => begin(target, messageAddress(target, message)));

  answer('features:list', async () => ({ features: await listCapabilities() }));
  answer('features:set', switchCapability);
}

/** Opens the owner's mail program or browser. False if there is no address. */
async function begin(target: string, address: string | undefined): Promise<boolean> {
  if (!address) return false;
  await (target === 'email' ? shell.desktop.beginMail(address) : shell.desktop.openAddress(address));
  return true;
}
