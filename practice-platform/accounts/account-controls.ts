// The section of the practice platform's control page (`control-page/`) that changes an owner's settings. It acts on
// the first practice owner.
import type { Plan, Plans } from '../credits-and-budgets/plan.ts';
import type { Phones } from '../whatsapp/phones.ts';
import { html, onPress } from '../server/page.ts';
import { timeIn, type Routes } from '../server/routes.ts';
import { practiceAccounts } from './accounts.ts';
import type { OwnerSettings } from './owner-settings.ts';

const exportStates = ['queued', 'running', 'ready', 'failed'];

export type AccountControls = ReturnType<typeof accountControls>;

export function accountControls({ planOf }: Plans, phones: Phones, { settingsOfAccount }: OwnerSettings) {
  const owner = practiceAccounts[0]!;
  const plan = planOf(owner);
  const settings = () => settingsOfAccount(owner);

  const changes = {
    setPlan: (next: Partial<Plan>) => void Object.assign(plan, next),
    setWhatsAppVerified: (verified: boolean) => void phones.set(owner.id, { phone: '+15550123', verified }),
    setTelegramChat: (connected: boolean) =>
      void (settings().prefs.telegram_chat_id = connected ? '4711' : ''),
    /** Adds an export of the owner's data with this status, as the latest one. */
    setExport(status: string) {
      const expires_at = status === 'ready' ? timeIn(7 * 24) : null;
      settings().exports.unshift({ status, requested_at: timeIn(0), expires_at });
    },
  };

  const routes: Routes = {
    'POST /control/plan': onPress(({ balance, included, renews = '', attention }) =>
      changes.setPlan({
        balance: Number(balance),
        included: Number(included),
        renews,
        attention: !!attention,
      }),
    ),
    'POST /control/whatsapp': onPress(({ on }) => changes.setWhatsAppVerified(!!on)),
    'POST /control/telegram': onPress(({ on }) => changes.setTelegramChat(!!on)),
    'POST /control/export': onPress(({ status = '' }) => changes.setExport(status)),
  };

  const section = () => html`
    <h2>The account of ${owner.email}</h2>
    <form method="post" action="/control/plan">
      <label>Balance <input name="balance" type="number" value="${String(plan.balance)}" /></label>
      <label>Included <input name="included" type="number" value="${String(plan.included)}" /></label>
      <label>Renews <input name="renews" type="date" value="${plan.renews.slice(0, 10)}" /></label>
      <label
        ><input name="attention" type="checkbox" ${plan.attention ? 'checked' : ''} /> A payment needs the
        owner</label
      >
      <button>Change the plan</button>
    </form>
    <form method="post" action="/control/whatsapp">
      WhatsApp <button name="on" value="yes">Verified</button> <button>Not verified</button>
    </form>
    <form method="post" action="/control/telegram">
      Telegram <button name="on" value="yes">A chat</button> <button>No chat</button>
    </form>
    <form method="post" action="/control/export">
      Latest export
      ${exportStates.map((status) => html`<button name="status" value="${status}">${status}</button>`)}
    </form>
  `;

  return { changes, routes, section };
}
