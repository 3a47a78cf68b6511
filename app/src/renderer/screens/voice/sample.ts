// The file that a voice is made from.
export const LARGEST_SAMPLE = 50_000_000;

/** "voice." with the ending of what the recorder makes. */
export const recordingName = (type: string) =>
  `voice.${type.includes('mp4') ? 'm4a' : type.includes('ogg') ? 'ogg' : 'webm'}`;
