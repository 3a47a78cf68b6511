import { expect } from 'vitest';
import type { Outcome } from '../../app/src/local-actions/outbox-action.ts';
import { sharedApp } from './journey.ts';

/**
 * The signed-in app, with functions by which an agent asks for local actions. `openHands(openApp())` starts a new app.
 */
export async function openHands(opening = sharedApp()) {
  const app = await opening;
  await app.mainView();
  const { platform } = app;

  function ask(kind: string, payload: Record<string, unknown>, more = {}) {
    const { id, outcome } = platform.queueAction({
      kind,
      payload,
      agent_id: 'agent-maya',
      agent_name: 'Maya',
      ...more,
    });
    const sent = (step: string) => platform.requests(`POST /api/desktop/actions/${id}/${step}`);
    const reports = () => sent('complete').map(({ body }) => body as Outcome);
    return {
      outcome,
      claims: () => sent('claim'),
      reports,
      async report() {
        await expect.poll(reports).not.toEqual([]);
        return reports()[0];
      },
    };
  }

  /** The approval card in the conversation, once its subject or folder contains this text. */
  async function card(text: string) {
    const about = () => app.qv2.approvalState().then(({ item }) => [item?.subject, item?.real_place].join());
    await expect.poll(about).toContain(text);
    await app.qv2.approvalFocus();
    const sheet = app.page.locator('.local-card');
    await sheet.locator('.ask-subject').getByText(text).waitFor();
    const press = (name: string) => sheet.getByRole('button', { name }).click();
    return {
      sheet,
      press,
      async choose(name: string) {
        await press('More options');
        await press(name);
      },
    };
  }

  return { ...app, ask, card, open: (url: string, more = {}) => ask('open_url', { url }, more) };
}
