import { expect, test } from 'vitest';
import { school } from '../../practice-platform/index.ts';
import { sharedApp } from '../support/journey.ts';
import { card, director, fromMenu, openLiveTeam, openSchool } from '../support/live-team.ts';
import { switchTo } from '../support/sidebar.ts';

test('what was typed in the live team is there after another business, each with its own agent', async () => {
  const app = await sharedApp();
  await openSchool(app);
  const canvas = await openLiveTeam(app);
  const press = (name: string) => canvas.getByRole('button', { name, exact: true }).click();
  const settings = (agentId: string) => fromMenu(canvas, agentId, 'Agent settings');
  const persona = canvas.getByLabel("The agent's instructions");
  const request = canvas.getByLabel('What should this agent do for you?');
  const group = canvas.locator('.group-bar textarea');

  await settings('agent-school-4');
  await persona.fill('Write in short sentences');
  await press('Close');
  await settings(director);
  await press('Standing tasks');
  await canvas.getByPlaceholder(/What should Amir Shalev do each time/).fill('Count the pupils');
  await press('Close');
  await press('New agent');
  await request.fill('Answer the parents');
  await press('Close');
  for (const agentId of [director, 'agent-school-4'])
    await card(canvas, agentId).click({ modifiers: ['Control'] });
  await group.fill('Holidays begin on Friday');
  await canvas.keyboard.press('Escape');

  await switchTo(app, 'Levi Garden Design');
  await card(canvas, director).waitFor({ state: 'detached' });
  await switchTo(app, school.name);
  await card(canvas, director).waitFor();
  await settings(director);
  await expect.poll(() => persona.isEnabled()).toBe(true);
  await expect.poll(() => persona.inputValue()).not.toContain('short sentences');
  await press('Standing tasks');
  await expect
    .poll(() => canvas.getByPlaceholder(/What should Amir Shalev do each time/).inputValue())
    .toBe('Count the pupils');
  await press('Close');
  await settings('agent-school-4');
  await expect.poll(() => persona.inputValue()).toBe('Write in short sentences');
  await press('Close');
  await press('New agent');
  await expect.poll(() => request.inputValue()).toBe('Answer the parents');
  await press('Close');
  for (const agentId of [director, 'agent-school-4'])
    await card(canvas, agentId).click({ modifiers: ['Control'] });
  await expect.poll(() => group.inputValue()).toBe('Holidays begin on Friday');
}, 180_000);
