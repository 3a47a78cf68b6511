// The avatar in the editor, with all that the owner has begun there.
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { route } from '../../../../shared/platform-path.ts';
import type { ScreenContext } from '../../host/index.ts';
import { freshConfig, type TabKey } from '../config.ts';
import type { Avatar, Config } from '../records.ts';
import { noRecording, type Attempt, type Recording } from '../voice/recording.ts';
import type { AvatarWord } from '../words.ts';

export interface Problem {
  code: string;
  failure?: unknown;
  /** Those to be marked. */
  fields: string[];
  /** The first of them has had the focus. */
  isShown?: boolean;
}

export type VoiceStage = '' | 'voiceSaving' | 'voiceSending';

export interface OpenAvatar {
  /** Its configuration is the owner's draft. */
  avatar: Avatar;
  /** As the platform has it. */
  saved: Config;
  /** Of its configuration, until that is saved or given up. */
  copy: WorkingCopy<Config>;
  /** Of what a new voice is called: its recording stays in this window alone, and needs the owner's consent each time. */
  voiceCopy: WorkingCopy<Pick<Recording, 'name'>>;
  tab: TabKey;
  isBusy: boolean;
  notice?: AvatarWord;
  problem?: Problem;
  /** It was saved elsewhere meanwhile; the owner says whose version stays. */
  newer?: Avatar;
  /** A first save whose answer never came, and the avatars that were there before it. */
  lost?: { sent: Config; known: string[] };
  recording: Recording;
  attempt?: Attempt;
  voice: { code: string; failure?: unknown; stage: VoiceStage; notice?: AvatarWord };
  isUploadingPicture: boolean;
  /** Moves on whenever the tab has to be drawn anew. */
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
