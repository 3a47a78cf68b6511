// A scene that makes a video from the owner's footage: the agent checks the file, plans, and has the plan rendered.
import { servedPlan, breadPlan } from '../films/plans.ts';
import { whyNot, type Outcome, type Script } from '../agents/script.ts';

interface Probed {
  files: { path: string; error?: string; speech_seconds?: number }[];
}

interface Rendered {
  outputs: { path: string; duration_s: number }[];
  upload?: { download_url?: string };
}

const resultOf = <Result>({ result }: Outcome): Result => Object(result);
const failure = (outcome: Outcome) => ({ say: `That didn’t work. ${whyNot(outcome)}` });

/** Uses the file named in the message, or else saves some footage to the owner's downloads first. */
export const video = (): Script =>
  async function* ({ computer, message, platform }) {
    let [path = ''] = /(?:[a-z]:\\|\/)\S+\.(?:mp4|mov|webm)/i.exec(message) ?? [];
    if (!path) {
      yield { say: 'You didn’t name a file, so I’ll save some practice footage first.' };
      const url = `${platform}/practice/films/footage.mp4`;
      const saved = await computer.ask('download_file', {
        url,
        filename: 'practice-footage.mp4',
        overwrite: true,
      });
      if (saved.status !== 'completed') return yield failure(saved);
      path = resultOf<{ saved_path: string }>(saved).saved_path;
    }

    const probed = await computer.ask('video_probe', { paths: [path] });
    const [file] = resultOf<Partial<Probed>>(probed).files ?? [];
    if (!file || file.error)
      return yield file ? { say: `I can’t use ${path}: ${file.error}` } : failure(probed);

    const exports = /portrait|9:16/i.test(message) ? ['16:9', '9:16'] : ['16:9'];
    const plan = breadPlan(path, { exports, captions: { highlight: ['rye', 'noon'] } });
    const rendered = await computer.ask('video_render', {
      ...{ title: plan.title, filename: plan.filename, exports, sources: [path], sends_audio: true },
      ...{ seconds: 1 + (file.speech_seconds ?? 0), upload: /upload/i.test(message) },
      ...servedPlan(plan),
    });
    if (rendered.status !== 'completed') return yield failure(rendered);
    const { outputs, upload } = resultOf<Rendered>(rendered);
    if (upload?.download_url) yield { made: { kind: 'video', title: plan.title, url: upload.download_url } };
    yield {
      say: `Your video is ready:\n${outputs.map((output) => `- \`${output.path}\` (${Math.round(output.duration_s)} seconds)`).join('\n')}`,
    };
  };
