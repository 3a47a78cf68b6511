// Forwards events of the service that carries out agents' actions on this computer (`local-actions/`) to the main
// window. A notice tells the owner if this computer was disconnected from the agents.
import { tellWindow, windowMessages } from '../foundation/event-hub.ts';
import { actionEvents } from '../local-actions/action-events.ts';
import { tm } from '../settings/main-words.ts';
import { notify } from './notices.ts';

export function relayActionEvents() {
  return actionEvents.listen((event, data) => {
    windowMessages.tell(event === 'action:done' ? 'actions:done' : event, [data]);
    if (event !== 'device:revoked') return;
    notify('Zevovozo', tm('notify_revoked'), () =>
      tellWindow('open-diagnostics', { reason: 'device_revoked' }),
    );
  });
}
