/** Brings a sound to the wished loudness. Measures it first, or the filter would miss the target for short sounds. */
import type { EncoderInfo } from '../encoder/encoder.ts';
import { run } from '../encoder/run.ts';
import { asFields } from '../../foundation/outside-values.ts';

const PEAK = -1.5;
const RANGE = 11;
/** If the filter misses the target by more than this, in LU, a plain gain and a limiter correct the rest. */
const FINE_ENOUGH = 0.2;
const PLAIN = ['-c:a', 'pcm_f32le', '-ar', '48000', '-ac', '2'];

type Run = { ff: EncoderInfo; signal: AbortSignal };

/** Changes the sound to the loudness `target`, in LUFS. Returns the new file, or the same one if it is silent. */
export async function evenLoudness(context: Run, sound: string, target: number): Promise<string> {
  const { ff, signal } = context;
  const wished = `loudnorm=I=${target}:TP=${PEAK}:LRA=${RANGE}`;
  const heard = await measure(context, sound, wished);
  if (!heard) return sound;
  const known = `measured_I=${heard.input_i}:measured_TP=${heard.input_tp}:measured_LRA=${heard.input_lra}:measured_thresh=${heard.input_thresh}`;
  const evened = sound.replace(/\.wav$/, '-evened.wav');
  await run(ff.ffmpeg, ['-y', '-i', sound, '-af', `${wished}:${known},aresample=48000`, ...PLAIN, evened], {
    signal,
  });

  const rest = target - ((await measure(context, evened, wished))?.input_i ?? target);
  if (Math.abs(rest) <= FINE_ENOUGH) return evened;
  const final = sound.replace(/\.wav$/, '-final.wav');
  const limit = `alimiter=limit=${10 ** (PEAK / 20)}:level=false`;
  await run(ff.ffmpeg, ['-y', '-i', evened, '-af', `volume=${rest}dB,${limit}`, ...PLAIN, final], { signal });
  return final;
}

/** The measured loudness; undefined for silence. */
async function measure({ ff, signal }: Run, sound: string, wished: string) {
  const report = ['-af', `${wished}:print_format=json`, '-f', 'null', '-'];
  const { stderr } = await run(ff.ffmpeg, ['-i', sound, ...report], { signal });
  const told = asFields(JSON.parse(/\{[^{}]*\}\s*$/.exec(stderr.replace(/\}[^}]*$/, '}'))?.[0] ?? '{}'));
  const [input_i, input_tp, input_lra, input_thresh] = ['i', 'tp', 'lra', 'thresh'].map((name) =>
    Number(told[`input_${name}`]),
  ) as [number, number, number, number];
  const isHeard = [input_i, input_tp, input_lra, input_thresh].every(Number.isFinite) && input_i > -70;
  return isHeard ? { input_i, input_tp, input_lra, input_thresh } : undefined;
}
