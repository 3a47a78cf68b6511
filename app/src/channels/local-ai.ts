/** Other AI programs on this computer: lists, adds, removes and stops them. */
import { asFields } from '../foundation/outside-values.ts';
import { localAi } from '../local-actions/kinds.ts';
import { answer } from './registry.ts';

export function registerLocalAiChannels() {
  answer('localai:overview', async () => (await localAi()).overview());
  answer('localai:set-enabled', async (on) => (await localAi()).setEnabled(on === true));
  answer('localai:add', async (program) => {
    (await localAi()).addCustom(asFields(program));
    return true;
  });
  answer('localai:remove', async (id) => {
    (await localAi()).removeCustom(String(id));
    return true;
  });
  answer('localai:sign-in', async (id) => (await localAi()).openSignIn(String(id)));
  answer('localai:stop', async (id) => (await localAi()).ownerStop(String(id)));
}
