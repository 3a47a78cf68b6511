// Opens the launcher, and imitates agents that control a browser or the computer and agents that render videos, for
// journeys, pictures and the bench.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { ownPageAddress } from '../../app/src/shared/own-origin.ts';
import type { ControlSession } from '../../app/src/shared/records/action.ts';
import type { VideoStage } from '../../app/src/shared/records/video.ts';
import { sampleClip } from '../../practice-platform/media/sample-clip.ts';
import type { PracticeApp } from './practice-app.ts';

/** Opens the launcher; resolves once its agents are listed. */
export async function openLauncher(app: Pick<PracticeApp, 'pressShortcut' | 'pageOf'>): Promise<Page> {
  app.pressShortcut();
  const launcher = await app.pageOf('launcher');
  await launcher.locator('#launcher-agent:enabled').waitFor();
  return launcher;
}

export const controlSession = (facts: Partial<ControlSession>): ControlSession => ({
  id: 'one',
  mode: 'browser',
  goal: '',
  agent_name: '',
  agent_id: '',
  expires_at: 0,
  started_at: 0,
  steps: 0,
  last_op: '',
  last_snapshot_id: '',
  ...facts,
});

export const bannerAddress = (query: Record<string, string>) =>
  `${ownPageAddress('control-banner')}?${new URLSearchParams(query)}`;

export function videoEvents({ tellWindow, computer }: Pick<PracticeApp, 'tellWindow' | 'computer'>) {
  const asker = { kind: 'video_render', agent_name: 'Noa', run_id: '', conversation_id: '' };
  const view_url = `data:video/webm;base64,${sampleClip().toString('base64')}`;
  return {
    progress: (id: string, title: string, stage: VideoStage, fraction = 0) =>
      tellWindow('video:progress', { id, title, stage, fraction }),
    fail: (id: string) => tellWindow('actions:done', { ...asker, id, status: 'failed' }),
    finish(id: string, title: string, aspects: string[]) {
      const outputs = aspects.map((aspect, at) => {
        const [width, height] = aspect.split(':').map(Number);
        const file = {
          path: join(computer.home, `${id}-${at}.webm`),
          duration_s: 2.6,
          size_bytes: 1_572_864,
        };
        return { ...file, aspect, view_url, width, height };
      });
      tellWindow('actions:done', {
        ...asker,
        id,
        status: 'completed',
        video: { title, output_dir: computer.home, outputs },
      });
    },
  };
}
