// The recording that a personal voice is made from, and the rules that it has to meet.
import { isValidSegment, LONGEST_SAMPLE, SHORTEST_SAMPLE, type Segment } from '../../kits/making/index.ts';

export const LARGEST_RECORDING = 20 * 1024 * 1024;

export interface Recording {
  file?: File;
  name: string;
  hasConsent: boolean;
  /**
   * The id under which the recording is sent. Sending it again under the same id makes no second voice. Empty without a
   * file.
   */
  requestId: string;
  /** The part to use; undefined for the whole recording. */
  segment?: Segment;
  /** In seconds; 0 while unknown. */
  duration: number;
  /** True if the file can't be played. */
  isBroken: boolean;
}

export const noRecording: Recording = {
  name: '',
  hasConsent: false,
  requestId: '',
  duration: 0,
  isBroken: false,
};

/** The saved avatar for which a voice was requested, so that the request can be repeated unchanged. */
export interface Attempt {
  requestId: string;
  id: string;
  revision: number;
}

/** Changes a recording. A new file needs a new consent; another file, name or part gets a new request id. */
export function withChange(recording: Recording, change: Partial<Recording>): Recording {
  const isNewFile = 'file' in change && change.file !== recording.file;
  const next = {
    ...recording,
    ...(isNewFile && { hasConsent: false, segment: undefined, duration: 0, isBroken: false }),
    ...change,
  };
  const isOther =
    isNewFile ||
    next.name !== recording.name ||
    JSON.stringify(next.segment) !== JSON.stringify(recording.segment);
  return isOther ? { ...next, requestId: crypto.randomUUID() } : next;
}

export const isTooShort = ({ duration }: Pick<Recording, 'duration'>) =>
  duration > 0 && duration < SHORTEST_SAMPLE;

/** The code of the first thing that is missing or wrong; empty if there is none. */
export function recordingIssue({ file, name, hasConsent, segment, duration, isBroken }: Recording): string {
  if (!name.trim()) return 'voice_name_required';
  if (!hasConsent) return 'voice_consent_required';
  if (file && file.size > LARGEST_RECORDING) return 'voice_file_too_large';
  if (!file || isBroken) return 'voice_invalid_audio';
  if (isTooShort({ duration })) return 'voice_sample_duration';
  if (segment ? !isValidSegment(segment, duration) : duration > LONGEST_SAMPLE)
    return 'voice_invalid_selection';
  return '';
}
