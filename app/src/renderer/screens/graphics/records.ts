// The records of the studio: the brief, and every concept and bulk image with its versions.

export interface Direction {
  vibe?: string;
}

export interface Version {
  imageUrl: string;
  imagePrompt: string;
  generatedAt: string;
}

/** A concept, or an image of a bulk run. */
export interface Result extends Partial<Version> {
  id: string;
  angle?: string;
  visualPrompt?: string;
  favorite?: boolean;
  direction?: Direction;
  language?: string;
  /** The image to start from, instead of the studio's reference picture. */
  sourceImageUrl?: string;
  versions?: Version[];
  activeVersion?: number;
  revisionNotes?: string;
  /** `prompt`, `index`, `runLabel` and `total` are only set in a bulk run. */
  prompt?: string;
  index?: number;
  runLabel?: string;
  total?: number;
  status?: 'waiting' | 'running' | 'done' | 'failed' | 'stopped';
  /** Why the last request for the image failed. Never saved. */
  error?: string;
}

export interface Brief {
  goal: string;
  count: number;
  language: string;
  target: string;
  referenceType: string;
  vibe: string;
  customVibe: string;
  /** Always empty: when an older brief is read, its example is moved into its goal. */
  example: string;
}

export interface Reference {
  /** The id of an uploaded picture. */
  assetId: string;
  /** The address of a picture on a website, or of a picture that was made in this studio. */
  url: string;
  name: string;
  dataUrl: string;
}

export interface BulkReference {
  id: string;
  assetId: string;
  name: string;
  dataUrl: string;
}

export interface Workspace {
  form: Brief;
  blocks: Result[];
  reference: Reference;
  batch: { brief: string; count: number; items: Result[]; references: BulkReference[] };
}

/** Adds a new picture as the last version, and shows it. Without versions, the present picture becomes the first. */
export function addVersion(result: Result, image: Version) {
  const { imageUrl, imagePrompt = '', generatedAt = '' } = result;
  const earlier = result.versions?.length ? result.versions : [];
  if (!earlier.length && imageUrl) earlier.push({ imageUrl, imagePrompt, generatedAt });
  Object.assign(result, image, { versions: [...earlier, image], activeVersion: earlier.length });
}

/** Shows another version of the image. Returns false if there is no version at `index`. */
export function showVersion(result: Result, index: number): boolean {
  const version = result.versions?.[index];
  if (!version) return false;
  Object.assign(result, version, { activeVersion: index, error: '' });
  return true;
}
