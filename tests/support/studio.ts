// Renders videos in the test's own process, with the browser and the encoder that the app uses, a practice platform,
// and no approval cards.
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { onTestFinished } from 'vitest';
import { realPath } from '../../app/src/foundation/real-path.ts';
import { openPlatformClient } from '../../app/src/platform/request.ts';
import type { Approved } from '../../app/src/video/approved.ts';
import { renderVideo } from '../../app/src/video/render.ts';
import { servedPlan } from '../../practice-platform/films/plans.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openBareShell } from './bare-shell.ts';
import { openSignedIn } from './signed-in-profile.ts';

export async function openStudio() {
  const [{ shell, computer }, platform] = await Promise.all([openBareShell(), startPracticePlatform()]);
  onTestFinished(() => platform.stop());
  const profile = openSignedIn(shell, platform);
  openPlatformClient();
  const videos = join(computer.home, 'Videos');
  mkdirSync(videos);

  return {
    platform,
    profile,
    videos,
    /** Renders a video. `sources` are the files that the approval card would have listed. */
    async render(
      plan: object,
      { sources = [] as string[], signal = new AbortController().signal, ...payload } = {},
    ) {
      const listed = new Set([videos, ...sources].map((path) => realPath(resolve(path))));
      const approved: Approved = {
        placeOf: (path) => (listed.has(realPath(path)) ? realPath(path) : undefined),
        decide: () => ({ decision: 'allow', reason: '', mode: 'bypass' }),
      };
      const work = {
        id: 'work',
        agent_id: 'agent-maya',
        payload: { ...servedPlan(plan), sends_audio: true, ...payload },
      };
      return renderVideo(work, videos, approved, signal);
    },
  };
}
