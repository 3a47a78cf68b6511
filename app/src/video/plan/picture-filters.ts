/** Builds filters from numbers and fixed words only, so that a plan can't add others. */
import { textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { clamp, num, oneOf, round3 } from './values.ts';
import { GRADE_PRESETS, type Fit, type VideoGrade } from './video-plan.ts';

/** How much the shapes of source and frame may differ. Beyond this, cropping would lose too much. */
const MOST_CROPPED = 1.45;
const WARMTH = { warm: 0.05, cool: -0.05 };

const neutral = { contrast: 1, saturation: 1, brightness: 0, gamma: 1 };
const presets: Record<(typeof GRADE_PRESETS)[number], Partial<typeof neutral>> = {
  none: {},
  natural: { contrast: 1.03, saturation: 1.06 },
  punchy: { contrast: 1.1, saturation: 1.2, brightness: 0.01 },
  warm: { contrast: 1.04, saturation: 1.08, brightness: 0.01 },
  cool: { contrast: 1.05, saturation: 1.02 },
  film: { contrast: 1.06, saturation: 0.9, gamma: 1.02 },
  bw: { contrast: 1.12, saturation: 0 },
  moody: { contrast: 1.12, saturation: 0.85, brightness: -0.03, gamma: 0.98 },
};

export function autoFit(width: number, height: number, frameWidth: number, frameHeight: number): Fit {
  if (!width || !height) return 'cover';
  const shapes = width / height / (frameWidth / frameHeight);
  return Math.max(shapes, 1 / shapes) > MOST_CROPPED ? 'blur' : 'cover';
}

/**
 * Fits the stream `[from]` into exactly this size as `[to]`. If the picture has to be cropped, `focusX` chooses the
 * part that stays, from 0 (left) to 1 (right).
 */
export function fitFilter(
  fit: Fit | '',
  width: number,
  height: number,
  from: string,
  to: string,
  focusX = 0.5,
): string {
  const size = `${width}:${height}`;
  const whole = `scale=${size}:force_original_aspect_ratio=decrease:flags=lanczos`;
  if (fit === 'contain')
    return `[${from}]${whole},pad=${size}:(ow-iw)/2:(oh-ih)/2:color=black,setsar=1[${to}]`;
  if (fit === 'blur') {
    const small = `${Math.round(width / 4)}:${Math.round(height / 4)}`;
    return [
      `[${from}]split=2[${to}_bg0][${to}_fg0]`,
      `[${to}_bg0]scale=${small}:force_original_aspect_ratio=increase,crop=${small},boxblur=12:3,eq=brightness=-0.06:saturation=1.1,scale=${size}[${to}_bg]`,
      `[${to}_fg0]${whole}[${to}_fg]`,
      `[${to}_bg][${to}_fg]overlay=(W-w)/2:(H-h)/2,setsar=1[${to}]`,
    ].join(';');
  }
  const crop = `crop=${size}:(iw-${width})*${round3(focusX)}:(ih-${height})/2`;
  return `[${from}]scale=${size}:force_original_aspect_ratio=increase:flags=lanczos,${crop},setsar=1[${to}]`;
}

/** The filters of a colour grade; empty if the grade changes nothing. */
export function gradeChain(grade: VideoGrade): string {
  const isRecord = grade !== null && typeof grade === 'object';
  const wish = (isRecord ? grade : { preset: grade ? textOrJson(grade) : 'natural' }) as Fields;
  const preset = oneOf(GRADE_PRESETS, wish.preset, wish.preset ? 'natural' : 'none');
  const usual = { ...neutral, ...presets[preset] };
  const contrast = num(wish.contrast, usual.contrast);
  const saturation = num(wish.saturation, usual.saturation);
  const brightness = num(wish.brightness, usual.brightness);
  const gamma = num(wish.gamma, usual.gamma);
  const warmth = num(wish.warmth, WARMTH[preset as keyof typeof WARMTH] ?? 0);

  const chain: string[] = [];
  if (contrast !== 1 || saturation !== 1 || brightness !== 0 || gamma !== 1) {
    const bounds = [
      `contrast=${clamp(contrast, 0.5, 2)}`,
      `saturation=${clamp(saturation, 0, 3)}`,
      `brightness=${clamp(brightness, -0.3, 0.3)}`,
      `gamma=${clamp(gamma, 0.5, 2)}`,
    ];
    chain.push(`eq=${bounds.join(':')}`);
  }
  if (warmth !== 0) {
    const much = clamp(warmth, -0.3, 0.3);
    const [all, most] = [round3(much), round3(0.6 * much)];
    chain.push(`colorbalance=rs=${all}:bs=${round3(-much)}:rm=${most}:bm=${round3(-0.6 * much)}`);
  }
  if (preset === 'film')
    chain.push('colorbalance=rs=-0.03:bs=0.04:rh=0.04:bh=-0.03', 'curves=preset=medium_contrast');
  if (preset === 'moody') chain.push('colorbalance=bs=0.05:rh=0.03', 'vignette=PI/5');
  if (preset === 'punchy' || wish.sharpen) chain.push('unsharp=5:5:0.45:5:5:0');
  return chain.join(',');
}

/** Splits a change of speed into several filters, since each can at most halve or double it. Empty at normal speed. */
export function atempoChain(speed: number): string {
  const steps: string[] = [];
  let rest = speed;
  for (; rest > 2; rest /= 2) steps.push('atempo=2');
  for (; rest < 0.5; rest *= 2) steps.push('atempo=0.5');
  if (Math.abs(rest - 1) > 0.000001) steps.push(`atempo=${round3(rest)}`);
  return steps.join(',');
}
