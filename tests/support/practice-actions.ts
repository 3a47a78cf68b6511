// For unit tests: the part of the app that carries out agents' actions, with a practice platform and a pretend
// computer. The test answers in the owner's place.
import { expect, onTestFinished, vi } from 'vitest';
import { actionEvents, type ActionEvent } from '../../app/src/local-actions/action-events.ts';
import { startActionService, stopActionService } from '../../app/src/local-actions/action-service.ts';
import { answerCard, connectSheet, currentState } from '../../app/src/local-actions/approval-sheet.ts';
import type { OwnerFiles } from '../../app/src/local-actions/claimed-action.ts';
import { openJournal } from '../../app/src/local-actions/journal.ts';
import type { OutboxAction, Outcome } from '../../app/src/local-actions/outbox-action.ts';
import { openPolicy } from '../../app/src/permissions/policy-file.ts';
import { announceDevice, registerDevice } from '../../app/src/session/device-registration.ts';
import { ARM_DELAY_MS, type OwnerAnswer } from '../../app/src/shared/records/approval.ts';
import { makeShellInMemory, type Computer } from '../../app/src/shell/in-memory.ts';
import type { ShellPage } from '../../app/src/shell/index.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openSignedIn } from './signed-in-profile.ts';

export const deviceCalls = { register: registerDevice, announce: announceDevice };

/** Opens a signed-in profile for one test. Its device is registered, but doesn't ask the platform for actions yet. */
export async function openPracticeDevice(computer: Partial<Computer> = {}) {
  const platform = await startPracticePlatform();
  const shell = makeShellInMemory(computer);
  const profile = openSignedIn(shell, platform);
  openPolicy(profile);
  openJournal(profile);
  await registerDevice();

  const events: ActionEvent[] = [];
  const stopListening = actionEvents.listen((...event) => void events.push(event));
  onTestFinished(async () => {
    stopListening();
    await platform.stop();
  });
  return { platform, shell, profile, events };
}

export async function openActions(options: { computer?: Partial<Computer>; ownerFiles?: OwnerFiles } = {}) {
  const device = await openPracticeDevice(options.computer);
  const { platform, events } = device;
  const place = { send() {}, isSender: () => true };
  connectSheet({
    host: { ...place, ready: () => true, reveal() {} },
    corner: { ...place, show: async () => {}, hide() {}, askInDialog: async () => false },
    attention() {},
  });
  startActionService(deviceCalls, options.ownerFiles ?? {});
  onTestFinished(() => stopActionService());

  /** The card that the owner sees, once there is one. */
  async function card() {
    await expect.poll(() => currentState().item).not.toBeNull();
    return currentState().item!;
  }

  return {
    ...device,
    card,

    /** Maya asks for an action. Resolves with the report that was sent, once the action has ended. */
    async ask(kind: string, payload: OutboxAction['payload'] = {}, more: Partial<OutboxAction> = {}) {
      const origin = { agent_id: 'agent-maya', agent_name: 'Maya', run_id: 'run', conversation_id: 'talk' };
      const { id } = platform.queueAction({ kind, payload, ...origin, ...more });
      await new Promise<void>((done) => {
        const stop = actionEvents.listen((event, data) => {
          if (event === 'action:done' && data.id === id && stop()) done();
        });
      });
      const [report] = platform.requests(`POST /api/desktop/actions/${id}/complete`);
      const { status, result, error }: Outcome = Object(report?.body);
      return { status, result, error };
    },

    /** Answers the next card without waiting until its buttons may be pressed; resolves with that card. */
    async answer(answer: OwnerAnswer) {
      const shown = await card();
      const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + ARM_DELAY_MS);
      const receipt = answerCard({} as ShellPage, shown.id, answer);
      clock.mockRestore();
      expect(receipt).toEqual({ ok: true });
      return shown;
    },

    /** The data of every event of this name so far. */
    heard: (name: ActionEvent[0]) => events.filter(([event]) => event === name).map(([, data]) => data),
  };
}
