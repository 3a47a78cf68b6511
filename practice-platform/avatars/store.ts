// The avatars of each business: the owner's configuration, the published version, and the calls.
import { randomUUID } from 'node:crypto';
import { asText, Refusal, timeAt, timeNow } from '../server/routes.ts';
import { readyCalls, type PastCall } from './calls.ts';
import { facesOf, type ProviderVoice } from './provider.ts';
import { readyAvatars } from './ready-avatars.ts';
import type { Config } from './rules.ts';

const TRAINING_MS = 4000;

interface HistoryEvent {
  action: 'created' | 'edited' | 'published' | 'status_changed';
  revision: number;
  created_at: string;
  fields: string[];
}

export interface Avatar {
  id: string;
  revision: number;
  config: Config;
  status: string;
  /** The version that visitors talk to. */
  published?: { revision: number; config: Config };
  /** Set once the provider has created a face from a photo or a video. */
  faceId?: string;
  trainedAt?: number;
  landingAppId?: string;
  isVoiceUncertain?: boolean;
  history: HistoryEvent[];
  calls: PastCall[];
}

export interface Own {
  avatars: Avatar[];
  voices: (ProviderVoice & { checks: number })[];
  /** Ids of requests for voices, so that a repeated one changes nothing. */
  voiceRequests: Set<string>;
  isConnected: boolean;
  isManaged: boolean;
  minutes: { publicSeconds: number; trialSeconds: number; package: string; usage: PastCall[] };
}

const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

export function openAvatarStore(address: string) {
  const owners = new Map<string, Own>();
  let made = 0;

  const newAvatar = (config: Config): Avatar => ({
    id: `avatar-${++made}`,
    revision: 1,
    config,
    status: 'draft',
    history: [{ action: 'created', revision: 1, created_at: timeNow(), fields: [] }],
    calls: [],
  });

  const ready = (): Avatar[] =>
    readyAvatars.map(({ name, status, calls, isEdited, config }, at) => {
      const avatar = newAvatar({ name, ...config });
      const published = status !== 'draft' && { published: { revision: 3, config: avatar.config } };
      const event = (
        action: HistoryEvent['action'],
        revision: number,
        days: number,
        fields: string[] = [],
      ) => ({
        action,
        revision,
        created_at: timeAt(Date.now() - days * 24 * 3600_000),
        fields,
      });
      return {
        ...avatar,
        ...published,
        status,
        revision: isEdited ? 4 : published ? 3 : 1,
        ...(isEdited && { config: { ...avatar.config, greeting: 'שלום! כאן טובה. במה אפשר לעזור היום?' } }),
        history: [
          ...(isEdited ? [event('edited', 4, 1, ['greeting'])] : []),
          ...(published
            ? [event('published', 3, 12), event('edited', 3, 12, ['knowledge', 'instructions'])]
            : []),
          event('created', 1, 80),
        ],
        calls: readyCalls(calls, at * 7),
      };
    });

  const newOwn = (key: string): Own => {
    const isFirstOwner = key.startsWith('owner-dana');
    const avatars = key === 'owner-dana business-bakery' ? ready() : [];
    return {
      avatars,
      voices: isFirstOwner
        ? [
            {
              value: 'voice-dana',
              name: 'Dana, from the radio spot',
              kind: 'user',
              status: 'completed',
              checks: 9,
            },
          ]
        : [],
      voiceRequests: new Set(),
      isConnected: isFirstOwner,
      isManaged: isFirstOwner,
      minutes: {
        publicSeconds: isFirstOwner ? 84 * 60 : 0,
        trialSeconds: isFirstOwner ? 10 * 60 : 0,
        package: isFirstOwner ? 'business' : '',
        usage: avatars.flatMap(({ calls }) => calls).sort((one, other) => other.at - one.at),
      },
    };
  };

  function change(avatar: Avatar, config: Config, action: HistoryEvent['action'] = 'edited') {
    const fields = [...new Set([...Object.keys(avatar.config), ...Object.keys(config)])].filter(
      (key) => !same(avatar.config[key], config[key]),
    );
    avatar.config = config;
    avatar.revision++;
    avatar.history.unshift({ action, revision: avatar.revision, created_at: timeNow(), fields });
  }

  function finishTraining(avatar: Avatar) {
    if (!avatar.trainedAt || Date.now() < avatar.trainedAt) return;
    avatar.trainedAt = undefined;
    avatar.status = 'active';
    avatar.faceId = `face-made-${avatar.id}`;
  }

  function imageOf({ config }: Avatar): string {
    if (config.engine === 'rivedo') return '';
    if (config.source !== 'existing') return config.source === 'image' ? asText(config.media_url) : '';
    return facesOf(address).find(({ id }) => id === config.face_id)?.image_url ?? '';
  }

  /** The avatar as the routes return it. */
  function recordOf(avatar: Avatar) {
    finishTraining(avatar);
    const { id, revision, config, status, published, faceId, landingAppId, isVoiceUncertain } = avatar;
    const isRivedo = published?.config.engine === 'rivedo';
    const origins = (published?.config.allowed_origins ?? []) as string[];
    const isRestricted = !isRivedo && origins.length > 0 && !origins.includes(address);
    return {
      id,
      revision,
      config,
      runtime: {
        status,
        ...(published && {
          engine: isRivedo ? 'rivedo' : 'tavus',
          ...(!isRivedo && { deployment_id: `deployment-${id}`, pal_id: `pal-${id}` }),
          published_revision: published.revision,
          published_config: published.config,
          published_share: { profile: { image_url: imageOf({ ...avatar, config: published.config }) } },
        }),
        face_id: faceId,
        landing_app_id: landingAppId,
        voice_creation_uncertain: isVoiceUncertain,
      },
      sharing: {
        status: status !== 'active' ? 'not_published' : isRestricted ? 'origin_restricted' : 'ready',
        ...(status === 'active' && !isRivedo && { embed_deployment_id: `deployment-${id}` }),
        language: published?.config.language,
        experience: published?.config.experience,
        url: `${address}/avatar/${id}`,
        origin: address,
        engine: config.engine,
      },
    };
  }

  return {
    ownOf(ownerId: string, business = ''): Own {
      const key = `${ownerId} ${['', 'default'].includes(business) ? 'business-bakery' : business}`;
      const own = owners.get(key) ?? newOwn(key);
      owners.set(key, own);
      return own;
    },
    newAvatar,
    change,
    recordOf,
    imageOf,
    /** If the avatar uses a photo or a video, the provider needs a while to create the face. */
    publish(avatar: Avatar) {
      const needsFace =
        avatar.config.engine !== 'rivedo' && avatar.config.source !== 'existing' && !avatar.faceId;
      avatar.published = { revision: avatar.revision, config: avatar.config };
      avatar.status = needsFace ? 'training' : 'active';
      avatar.trainedAt = needsFace ? Date.now() + TRAINING_MS : undefined;
      avatar.history.unshift({
        action: 'published',
        revision: avatar.revision,
        created_at: timeNow(),
        fields: [],
      });
    },
    /** Finds an avatar by its own id or that of its website snippet, for callers without a session. */
    findPublic(id = '') {
      for (const own of owners.values()) {
        const avatar = own.avatars.find((one) => one.id === id || `deployment-${one.id}` === id);
        if (avatar) return { own, avatar };
      }
      return undefined;
    },
    spend(own: Own, call: PastCall) {
      const { minutes } = own;
      const paid = Math.min(minutes.publicSeconds, call.seconds);
      minutes.publicSeconds -= paid;
      minutes.trialSeconds = Math.max(0, minutes.trialSeconds - (call.seconds - paid));
      minutes.usage.unshift(call);
    },
    newId: () => randomUUID().replaceAll('-', '').slice(0, 16),
    needsRevision(avatar: Avatar, revision: unknown) {
      if (Number(revision) !== avatar.revision) throw new Refusal(409, 'stale_revision');
    },
  };
}
