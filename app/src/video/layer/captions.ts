/** Decides which words of the captions are shown together, how long and where. */
import { round3 } from '../plan/values.ts';
import type { CaptionPosition, CaptionWord } from '../plan/video-plan.ts';

export interface CaptionPage {
  start: number;
  end: number;
  rtl: boolean;
  words: CaptionWord[];
}

interface CaptionBox {
  fontPx: number;
  /** The distance between the bottom edges of the frame and the caption's box. */
  bottomPx: number;
  centered: boolean;
  maxWidthPx: number;
  vertical: boolean;
}

/** If the gap between two captions is shorter than this, the earlier caption stays until the later one appears. */
const SHORTEST_GAP = 0.8;
/** Punctuation after which a new caption begins. The last two marks are Arabic. */
const ENDS_PHRASE = /[.!?…:;,،؟]["'”’)]*$/;
const RIGHT_TO_LEFT = /[\u0590-\u05FF\uFB1D-\uFB4F\u0600-\u06FF\u0750-\u077F\uFB50-\uFDFF\uFE70-\uFEFF]/;

/** Whether the text has Hebrew or Arabic letters. */
const isRtlText = (text: string) => RIGHT_TO_LEFT.test(text);

export function captionPages(
  words: CaptionWord[],
  { maxWords = 3, maxChars = 22, pause = 0.32, linger = 0.5 } = {},
): CaptionPage[] {
  const groups: CaptionWord[][] = [];
  let open: CaptionWord[] = [];
  const close = () => {
    if (open.length) groups.push(open);
    open = [];
  };
  for (const word of words) {
    const last = open.at(-1);
    const text = [...open, word].map(({ text }) => text).join(' ');
    if (last && (open.length >= maxWords || text.length > maxChars || word.start > last.end + pause)) close();
    open.push(word);
    if (ENDS_PHRASE.test(word.text)) close();
  }
  close();

  return groups.map((group, index) => {
    const lastEnd = group.at(-1)!.end;
    const next = groups[index + 1]?.[0]?.start ?? Infinity;
    const end = next - lastEnd < SHORTEST_GAP ? next : Math.min(next, lastEnd + Math.max(0, linger));
    return {
      start: round3(group[0]!.start),
      end: round3(end),
      rtl: group.some(({ text }) => isRtlText(text)),
      words: group.map(({ text, start, end }) => ({ text, start: round3(start), end: round3(end) })),
    };
  });
}

export const isVertical = (width: number, height: number) => height > 1.2 * width;

/** The size and place of captions. In vertical videos they stay above the lowest quarter, which video apps cover. */
export function captionLayout(
  width: number,
  height: number,
  position: CaptionPosition = 'lower',
  size = 1,
): CaptionBox {
  const vertical = isVertical(width, height);
  const square = !vertical && height > 0.85 * width;
  const fontPx = Math.round(size * (vertical ? 0.082 * width : square ? 0.066 * width : 0.074 * height));
  const bottoms = {
    center: 0.5 + fontPx / height,
    upper: 0.24,
    lower: vertical ? 0.72 : square ? 0.8 : 0.87,
  };
  return {
    fontPx,
    bottomPx: Math.round(height * (1 - bottoms[position])),
    centered: position === 'center',
    maxWidthPx: Math.round(0.86 * width),
    vertical,
  };
}
