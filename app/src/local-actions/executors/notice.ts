import { inTime } from '../../foundation/in-time.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { popUpsWanted } from '../../settings/settings-record.ts';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import type { KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';

/** If the desktop hasn't refused a notice after this time, it counts as shown. */
const VERDICT_LIMIT = 1000;

const TURNED_OFF = {
  shown: false,
  reason: 'os_rejected',
  detail: 'pop-ups are off',
  note: 'The owner has turned off pop-ups on this computer. Reach the owner another way.',
};

/** Shows a notice in the agent's own words. The text isn't shortened, and a click on the notice does nothing. */
export const notice: KindRow = {
  async execute({ action }) {
    if (!popUpsWanted()) return TURNED_OFF;
    const outcome = await inTime(VERDICT_LIMIT, shell.desktop.notices.show(wordsOf(action)));
    if (!outcome || outcome.shown) return { shown: true };
    if (outcome.reason === 'unsupported') {
      return {
        shown: false,
        reason: 'notifications_unsupported',
        note: 'This computer cannot show notifications. Reach the owner another way.',
      };
    }
    const system = process.platform === 'win32' ? 'Windows' : 'The system';
    return {
      shown: false,
      reason: 'os_rejected',
      detail: cut(outcome.detail, 200),
      note: `${system} refused to show this notification. Reach the owner another way.`,
    };
  },
};

function wordsOf({ payload, agent_name }: OutboxAction) {
  return {
    title: textOrJson(payload.title) || agent_name || 'Zevovozo',
    body: textOrJson(payload.body) || textOrJson(payload.message),
  };
}
