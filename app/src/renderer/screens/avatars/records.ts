// An avatar as the platform describes it. The configuration is sent back whole and compared as text, so reading it must
// not add, drop or reorder anything.
import { asNumber, asRecord, asText, listIn, texts } from '../host/index.ts';

export type Config = Readonly<Record<string, unknown>>;

interface Runtime {
  /** "draft", "active", "inactive", "training", "face_not_ready", "needs_minutes". */
  status: string;
  engine: string;
  /** The id of the face that the avatar provider has made; empty before that. With an id, the look can't change. */
  faceId: string;
  palId: string;
  deploymentId: string;
  /** 0 if the avatar was never published. */
  publishedRevision: number;
  publishedConfig?: Config;
  /** The picture that visitors see before a call. */
  poster: string;
  landingAppId: string;
  isVoiceUncertain: boolean;
  isUncertain: boolean;
  isPublishingInteractions: boolean;
}

interface Sharing {
  status: string;
  embedId: string;
  /** The language of the published avatar. `experience` is also as published. */
  language: string;
  experience?: Config;
  url: string;
  origin: string;
  engine: string;
}

export interface Avatar {
  /** Empty before the first save. */
  id: string;
  revision: number;
  config: Config;
  runtime: Runtime;
  sharing: Sharing;
}

const recordIn = (value: unknown): Config | undefined =>
  value && typeof value === 'object' && !Array.isArray(value) ? asRecord(value) : undefined;

function readRuntime(value: unknown): Runtime {
  const told = asRecord(value);
  return {
    status: asText(told.status) || 'draft',
    engine: asText(told.engine),
    faceId: asText(told.face_id),
    palId: asText(told.pal_id),
    deploymentId: asText(told.deployment_id),
    publishedRevision: asNumber(told.published_revision),
    publishedConfig: recordIn(told.published_config),
    poster: asText(asRecord(asRecord(told.published_share).profile).image_url),
    landingAppId: asText(told.landing_app_id),
    isVoiceUncertain: !!told.voice_creation_uncertain,
    isUncertain: !!told.uncertain,
    isPublishingInteractions: !!told.interactions_publishing,
  };
}

function readSharing(value: unknown): Sharing {
  const told = asRecord(value);
  return {
    ...texts(told, 'status', 'language', 'url', 'origin', 'engine'),
    embedId: asText(told.embed_deployment_id),
    experience: recordIn(told.experience),
  };
}

export function readAvatar(value: unknown): Avatar {
  const { id, revision, config, runtime, sharing } = asRecord(value);
  return {
    id: asText(id),
    revision: asNumber(revision),
    config: asRecord(config),
    runtime: readRuntime(runtime),
    sharing: readSharing(sharing),
  };
}

export interface AvatarList {
  avatars: Avatar[];
  /** True if an account at the avatar provider is connected. */
  isConnected: boolean;
  /** True if that account belongs to the platform. Calls then spend minutes that the owner buys from the platform. */
  isManaged: boolean;
  /** True if the owner may choose the platform's own engine instead of the avatar provider. */
  hasRivedo: boolean;
}

export function readList(answer: unknown): AvatarList {
  const { connected, managed, rivedo_available } = asRecord(answer);
  return {
    avatars: listIn(answer, 'avatars').map(readAvatar),
    isConnected: connected === true,
    isManaged: managed === true,
    hasRivedo: rivedo_available === true,
  };
}
