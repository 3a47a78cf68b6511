/** Filter graphs for a scene's clip. Inputs: 0 is the picture, 1 is silence. Outputs: [v] and [a]. */
import type { MediaFile } from '../encoder/media.ts';
import { atempoChain, fitFilter } from '../plan/picture-filters.ts';
import type { Fit, FootageScene, ImageScene, PunchIn, VideoGrade } from '../plan/video-plan.ts';
import { zoomExpressions } from '../plan/zoom-expressions.ts';
import {
  chain,
  footageColours,
  graded,
  soundOfFrames,
  stereo,
  toVideoColours,
  type Frame,
} from './encoder-args.ts';

/** How far a moving image is zoomed or shifted, as a fraction of its size. */
const MOTION = 0.1;
const LONGEST_FADE = 0.012;

export const pageGraph = (frames: number, { fps }: Frame) =>
  [
    `[0:v]format=rgb24,${toVideoColours},format=yuv420p,setsar=1,trim=end_frame=${frames}[v]`,
    `[1:a]${soundOfFrames(0, frames, fps)}[a]`,
  ].join(';');

/** The filter graph of an image, scaled once and then repeated, unless it is an animation (`moves`). */
export function imageGraph(
  scene: ImageScene,
  frames: number,
  grade: VideoGrade,
  frame: Frame,
  moves = false,
) {
  const { width, height, fps } = frame;
  const motions: Record<ImageScene['motion'], { z: string; x?: string }> = {
    none: { z: '1' },
    zoomin: { z: `1+${MOTION}*on/${frames}` },
    zoomout: { z: `${1 + MOTION}-${MOTION}*on/${frames}` },
    panleft: { z: `${1 + MOTION}`, x: `(iw-iw/zoom)*(1-on/${frames})` },
    panright: { z: `${1 + MOTION}`, x: `(iw-iw/zoom)*on/${frames}` },
  };
  const { z, x = 'iw/2-(iw/zoom/2)' } = motions[scene.motion];
  const moved = `zoompan=z='${z}':x='${x}':y='ih/2-(ih/zoom/2)':d=1:s=${width}x${height}:fps=${fps}`;
  const held = `loop=loop=${frames}:size=1,setpts=N/${fps}/TB`;
  return [
    `[0:v]${chain(moves && `fps=${fps}`, toVideoColours, 'format=yuv444p')}[picture]`,
    fitFilter(scene.fit, 2 * width, 2 * height, 'picture', 'fitted'),
    `[fitted]${chain(!moves && held, moved, graded(grade), `trim=end_frame=${frames}`)}[v]`,
    `[1:a]${soundOfFrames(0, frames, fps)}[a]`,
  ].join(';');
}

/** A part of the footage that fills a whole number of the scene's frames. */
interface FootagePiece {
  /** Where reading begins, in seconds: a little before the first frame, so that the frame isn't missed. */
  from: number;
  /** The seconds between `from` and the first frame. */
  lead: number;
  /** How many seconds are read. */
  length: number;
  firstFrame: number;
  frames: number;
}

/**
 * Turns times into frames, rounding the running total so that errors don't add up. Each piece begins at a whole frame
 * of the source, or picture and sound would drift apart. Pieces shorter than a frame may be dropped.
 */
export function piecesInFrames(
  segments: [number, number][],
  speed: number,
  fps: number,
  sourceFps = 0,
): FootagePiece[] {
  let time = 0;
  const ahead = sourceFps ? 0.5 / sourceFps : 0;
  return segments
    .map(([from, to]) => {
      const firstFrame = Math.round(time * fps);
      time += (to - from) / speed;
      const frames = Math.round(time * fps) - firstFrame;
      const begin = sourceFps ? Math.round(from * sourceFps) / sourceFps : from;
      const lead = Math.min(ahead, begin);
      return { from: begin - lead, lead, length: lead + (frames * speed) / fps, firstFrame, frames };
    })
    .filter(({ frames }) => frames > 0);
}

interface FootageLook {
  fit: Fit;
  grade: VideoGrade;
}

export function footageGraph(
  scene: FootageScene,
  info: MediaFile,
  piece: FootagePiece,
  look: FootageLook,
  frame: Frame,
): string {
  const { fps } = frame;
  const { firstFrame, frames, lead } = piece;
  const seconds = frames / fps;
  const fade = Math.min(LONGEST_FADE, seconds / 4);
  const isHeard = info.has_audio && !scene.mute;
  const tempo = atempoChain(scene.speed);
  return [
    `[0:V:0]${chain(
      `setpts=(PTS-${lead}/TB)/${scene.speed}`,
      `fps=${fps}:start_time=0`,
      `tpad=stop=${frames}:stop_mode=clone`,
      `trim=end_frame=${frames}`,
      footageColours(info),
      'format=yuv420p',
    )}[footage]`,
    fitFilter(look.fit, frame.width, frame.height, 'footage', 'fitted', scene.focus_x),
    `[fitted]${chain(zoomChain(scene.zooms, firstFrame / fps, seconds, frame), graded(look.grade), 'setsar=1')}[v]`,
    `[${isHeard ? '0:a:0' : '1:a'}]${chain(
      'aresample=48000:async=1:first_pts=0',
      `atrim=start=${lead},asetpts=PTS-STARTPTS`,
      'aformat=channel_layouts=stereo',
      tempo,
      `volume=${isHeard ? scene.volume : 0}`,
      soundOfFrames(firstFrame, frames, fps),
      `afade=t=in:d=${fade}`,
      `afade=t=out:st=${Math.max(0, seconds - fade)}:d=${fade}`,
    )}[a]`,
  ].join(';');
}

/** Zooms into the picture. Works at twice the size, because the filter moves in whole pixels. */
function zoomChain(zooms: PunchIn[], offset: number, seconds: number, { width, height, fps }: Frame): string {
  const own = zooms.filter(({ start, end }) => end >= offset && start <= offset + seconds);
  const zoom = zoomExpressions(own, offset);
  if (!zoom) return '';
  const { z, x, y } = zoom;
  return `scale=${2 * width}:${2 * height}:flags=lanczos,zoompan=z='${z}':x='${x}':y='${y}':d=1:s=${width}x${height}:fps=${fps}`;
}

/**
 * Joins clips, in order, with transitions of `overlap` frames. Each clip before a transition repeats its last frame
 * without end, because the transition stops when a clip ends.
 */
export function transitionGraph(type: string, lengths: number[], overlap: number, { fps }: Frame): string {
  const samples = Math.round((overlap * 48_000) / fps);
  const endless = (clip: number) => clip < lengths.length - 1 && 'tpad=stop=-1:stop_mode=clone';
  const graph = lengths.map(
    (_, clip) => `[${clip}:v]${chain(`settb=1/${fps},setpts=N`, clip === 0 && endless(clip))}[v${clip}]`,
  );
  let [picture, sound] = ['v0', '0:a'];
  let length = lengths[0] ?? 0;
  for (let clip = 1; clip < lengths.length; clip++) {
    const begin = (length - overlap) / fps;
    graph.push(
      `[${picture}][v${clip}]${chain(
        `xfade=transition=${type}:duration=${overlap / fps}:offset=${begin}`,
        'setpts=N',
        endless(clip),
      )}[x${clip}]`,
      `[${sound}][${clip}:a]acrossfade=ns=${samples}[s${clip}]`,
    );
    [picture, sound] = [`x${clip}`, `s${clip}`];
    length += (lengths[clip] ?? 0) - overlap;
  }
  return [...graph, `[${picture}]format=yuv420p[v]`, `[${sound}]${stereo}[a]`].join(';');
}
