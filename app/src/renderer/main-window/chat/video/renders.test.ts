import { expect, test } from 'vitest';
import type { ActionDone } from '../../../../shared/records/action.ts';
import type { VideoStage } from '../../../../shared/records/video.ts';
import { afterAction, afterProgress, type Renders } from './renders.ts';

const told = (...events: [id: string, stage: VideoStage][]) =>
  events.reduce<Renders>((renders, [id, stage]) => afterProgress(renders, { id, stage, title: '' }), {
    running: [],
  });

const outcome = (more: Partial<ActionDone>): ActionDone => {
  return {
    id: 'a',
    kind: 'video_render',
    status: 'failed',
    agent_name: '',
    run_id: '',
    conversation_id: '',
    ...more,
  };
};

test('only a stage of a render begins an entry, which then follows every stage in its place', () => {
  expect(told(['probe', 'installing_ffmpeg'], ['probe', 'reading'], ['late', 'done']).running).toEqual([]);
  expect(
    told(['a', 'preparing'], ['b', 'rendering'], ['a', 'installing_ffmpeg'], ['b', 'done']).running,
  ).toMatchObject([
    { id: 'a', stage: 'installing_ffmpeg' },
    { id: 'b', fraction: 1 },
  ]);
});

test('an outcome ends its render, and only a completed one replaces the video', () => {
  const video = (title: string) => ({ title, output_dir: '', outputs: [] });
  const before = { ...told(['a', 'rendering']), finished: video('earlier') };
  expect(afterAction(before, outcome({ kind: 'video_probe' }))).toBe(before);
  expect(afterAction(before, outcome({}))).toEqual({ running: [], finished: video('earlier') });
  expect(afterAction(before, outcome({ status: 'completed', video: video('new') })).finished).toEqual(
    video('new'),
  );
});
