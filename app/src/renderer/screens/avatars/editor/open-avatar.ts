// The avatar in the editor, with everything that the owner has begun in the editor.
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { route } from '../../../../shared/platform-path.ts';
import type { ScreenContext } from '../../host/index.ts';
import { freshConfig, type TabKey } from '../config.ts';
import type { Avatar, Config } from '../records.ts';
import { noRecording, type Attempt, type Recording } from '../voice/recording.ts';
import type { AvatarWord } from '../words.ts';

interface Problem {
  code: string;
  failure?: unknown;
  /** Paths of the fields to mark. */
  fields: string[];
  /** Whether the editor has already moved the focus to the first of these fields, which it does only once. */
  isShown?: boolean;
}

type VoiceStage = '' | 'voiceSaving' | 'voiceSending';

export interface OpenAvatar {
  /** `avatar.config` includes the owner's unsaved changes. */
  avatar: Avatar;
  /** The configuration that the platform has. */
  saved: Config;
  /** Keeps the unsaved configuration until the owner saves or discards it. */
  copy: WorkingCopy<Config>;
  /** Stores the name typed for a new voice. The recording itself and the owner's consent are never stored. */
  voiceCopy: WorkingCopy<Pick<Recording, 'name'>>;
  tab: TabKey;
  isBusy: boolean;
  notice?: AvatarWord;
  problem?: Problem;
  /** A version saved elsewhere while the owner was editing. The owner decides which version stays. */
  newer?: Avatar;
  /** If the answer to the first save was lost: what was sent, and the ids of the avatars that existed before. */
  lost?: { sent: Config; known: string[] };
  recording: Recording;
  attempt?: Attempt;
  voice: { code: string; failure?: unknown; stage: VoiceStage; notice?: AvatarWord };
  isUploadingPicture: boolean;
  /** Counts up whenever the tab has to be drawn anew. */
  drawing: number;
}

export const addressOf = ({ id }: Avatar) => route`/api/avatars#${id}`;

export const openedAvatar = (copyOf: ScreenContext['copyOf'], row?: Avatar): OpenAvatar => {
  const avatar = row ?? newAvatar();
  const saved = avatar.config;
  const copy = openCopy(copyOf('avatar', avatar.id, addressOf(avatar)), saved);
  const voiceCopy = openCopy(copyOf('avatar voice', avatar.id, addressOf(avatar)), { name: '' });
  return {
    avatar: { ...avatar, config: copy.value() },
    ...{ saved, copy, voiceCopy, newer: copy.clashes().length ? row : undefined },
    tab: 'appearance',
    isBusy: false,
    recording: { ...noRecording, ...voiceCopy.value() },
    voice: { code: '', stage: '' },
    isUploadingPicture: false,
    drawing: 0,
  };
};

const newAvatar = (): Avatar => ({
  id: '',
  revision: 1,
  config: freshConfig(),
  runtime: {
    status: 'draft',
    engine: '',
    faceId: '',
    palId: '',
    deploymentId: '',
    publishedRevision: 0,
    poster: '',
    landingAppId: '',
    isVoiceUncertain: false,
    isUncertain: false,
    isPublishingInteractions: false,
  },
  sharing: { status: '', embedId: '', language: '', url: '', origin: '', engine: '' },
});
