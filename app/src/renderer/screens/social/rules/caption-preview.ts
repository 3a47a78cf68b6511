// Which part of a caption a feed shows before its "more".
import { cut } from '../../../../shared/cut.ts';

const limits: Record<string, number> = { tiktok: 80, youtube: 70 };
const USUAL_LIMIT = 90;

export function captionPreview(caption = '', network = 'instagram') {
  const limit = limits[network] ?? USUAL_LIMIT;
  const [line = ''] = caption.split('\n', 1);
  let kept = cut(line, limit);
  if (line.length >= limit) {
    const blank = kept.lastIndexOf(' ');
    if (blank > limit * 0.6) kept = kept.slice(0, blank);
  }
  const short = kept.trimEnd();
  return { full: caption, short, isCut: short.length < caption.trimEnd().length };
}
