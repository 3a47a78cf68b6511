import { expect, test } from 'vitest';
import { openApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { quickBeats } from '../support/waiting.ts';

test.skipIf(!hasPracticeDesktop)(
  'notices and the tray tell what waits and that the computer was disconnected; a click leads into the window',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: { ...desktop.env, ...quickBeats } });
    const { platform } = app;
    const { shown } = desktop.notices;
    await app.mainView();
    const beats = await app.listen('onAttentionChanged');
    const opened = await app.listen('onOpenApproval');
    const diagnostics = await app.listen('onOpenDiagnostics');
    await expect.poll(beats).not.toEqual([]);

    const id = platform.addWaiting({
      type: 'approval',
      agentId: 'agent-ben',
      text: 'Pay the **flour** bill',
    });
    await expect
      .poll(() => shown)
      .toMatchObject([{ title: 'Ben — approval needed', body: 'Pay the flour bill' }]);
    platform.queueAction({ kind: 'clipboard_read', agent_name: 'Maya' });
    await expect
      .poll(async () => JSON.stringify(await desktop.tray.read('ToolTip')))
      .toContain('2 waiting for you');
    await app.text('#waiting-count').toBe('2');
    await desktop.tray.choose('Waiting for you');
    await app.texts('.waiting-gist').toEqual([expect.stringContaining('Maya'), 'Pay the **flour** bill']);
    shown[0]?.click();
    await expect.poll(opened).toMatchObject([{ id, agent_id: 'agent-ben' }]);

    platform.forgetDevice();
    const revoked = () => shown.filter(({ body }) => body.startsWith('This computer was disconnected'));
    await expect.poll(revoked).toHaveLength(1);
    revoked()[0]?.click();
    await expect.poll(diagnostics).toEqual([{ reason: 'device_revoked' }]);
    expect(shown.filter(({ title }) => title.startsWith('Ben'))).toHaveLength(1);
  },
);
