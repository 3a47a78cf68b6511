import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { gate, holdNext } from '../support/gate.ts';
import { sharedApp } from '../support/journey.ts';
import { card, fromMenu, openLiveTeam, openSchool, toastsOf } from '../support/live-team.ts';

async function openBoard() {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  return { ...app, canvas, toasts: toastsOf(canvas) };
}

const written = (canvas: Page) => canvas.locator('#cmd textarea').inputValue();

async function write(canvas: Page, agentId: string, words: string) {
  await fromMenu(canvas, agentId, 'New task for this agent');
  await canvas.locator('#cmd textarea').fill(words);
}

test('the dialog for the owner’s phone number doesn’t open over a command that the owner has begun meanwhile', async () => {
  const { canvas, platform } = await openBoard();
  const answer = holdNext({ platform }, 'POST /api/agents/{agent}/whatsapp/link-owner');
  await card(canvas, 'agent-school-4').hover();
  await card(canvas, 'agent-school-4').getByRole('button', { name: 'Continue on WhatsApp' }).click();
  await write(canvas, 'agent-school-9', 'For Kim');
  answer();
  const open = canvas.locator('#toasts').getByRole('button', { name: 'Open' });
  await open.waitFor();
  await expect.poll(() => canvas.locator('dialog[open]').count()).toBe(0);
  await expect.poll(() => written(canvas)).toBe('For Kim');
  await open.click();
  await canvas.getByLabel('Your WhatsApp number').waitFor();
});

test('a refused task for several agents waits in their boxes if the owner has begun a command to another one', async () => {
  const { canvas, platform, toasts } = await openBoard();
  const { opened: until, open: refuse } = gate();
  const body = { detail: 'No credits left' };
  platform.answer('POST /api/agents/{agent}/chat/start', { status: 402, body, until, times: 2 });
  for (const agentId of ['agent-school-4', 'agent-school-5'])
    await card(canvas, agentId).click({ modifiers: ['Control'] });
  await canvas.locator('.group-bar textarea').fill('Holidays begin on Friday');
  await canvas.keyboard.press('Enter');
  await write(canvas, 'agent-school-9', 'For Kim');
  refuse();
  await expect.poll(toasts).toContain('Sent to 0 of 2 agents');
  await expect.poll(() => canvas.locator('.group-bar').isVisible()).toBe(false);
  await expect.poll(() => written(canvas)).toBe('For Kim');
  await fromMenu(canvas, 'agent-school-5', 'New task for this agent');
  await expect.poll(() => written(canvas)).toBe('Holidays begin on Friday');
});
