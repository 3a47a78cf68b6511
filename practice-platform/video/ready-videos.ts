// A dozen earlier videos of the bakery: one failed, one is long.
import { timeIn } from '../server/routes.ts';
import { READY_CONCEPTS } from './campaigns.ts';

const prompts = [
  'Steam rises from a fresh rye loaf, slow camera move',
  'Flour falls through morning light',
  'A baker shapes dough, hands only',
  'לחם חם יוצא מהתנור, מבט מלמעלה',
  'The shop opens, first customers come in',
  'Challah is braided in one take',
  'Butter melts on a warm slice',
  'A day at Olive Street, from 3 a.m. to closing',
  'Sesame bagels on a wooden board, spinning slowly',
  'Olive bread is torn apart, close-up',
  'The owner says good morning to the neighborhood',
  'A paper bag with our logo, wind and leaves',
];

export const readyVideos = (
  addClip: (request: { prompt: string; aspect: string; seconds: number; seed: number }) => string,
) =>
  prompts.map((prompt, at) => {
    const isLong = at === 7;
    const hasFailed = at === 5;
    const aspect = ['9:16', '16:9', '1:1'][at % 3]!;
    const seconds = isLong ? 30 : 6;
    return {
      id: `video-${at + 1}`,
      status: hasFailed ? 'failed' : 'completed',
      prompt,
      model_id: isLong ? 'seedance-2' : ['seedance-2', 'seedance-2-fast', 'seedance-2.5'][at % 3],
      duration: seconds,
      resolution: '480p',
      aspect_ratio: aspect,
      video_url: hasFailed ? '' : addClip({ prompt, aspect, seconds, seed: at }),
      error: hasFailed ? 'The model couldn’t keep the hands steady. Describe a simpler movement.' : '',
      created_at: timeIn(-20 * (at + 1)),
      charged_usd: hasFailed ? 0 : isLong ? 6 : 1.2,
      cost_usd: hasFailed ? 0 : 0.8,
      cost_estimated: true,
      campaign_concept_id: READY_CONCEPTS[at],
      ...(isLong && {
        long_prompt_mode: 'manual',
        long_summary: prompt,
        long_segment_prompts: [
          'The oven is lit while the street sleeps',
          'Neighbors line up for the last loaf',
        ],
        voice_style: 'A warm, calm voice',
      }),
    };
  });
