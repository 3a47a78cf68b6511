// The avatar being edited: the owner's changes, and how it is saved, published, paused and duplicated.
import { asText } from '../../host/index.ts';
import { endCopies, openCopy } from '../../../controls/working-copy.ts';
import { fieldTab, isRivedo, isSameConfig, type TabKey } from '../config.ts';
import type { Library } from '../library.ts';
import type { Avatar, Config } from '../records.ts';
import { noRecording } from '../voice/recording.ts';
import { codeOf, Issue, t, word, type AvatarWord } from '../words.ts';
import { addressOf, openedAvatar, type OpenAvatar } from './open-avatar.ts';
import { avatarSaving, follow } from './saving.ts';

export type Editor = ReturnType<typeof makeEditor>;

/** The field that each of the platform's refusals is about. */
const fieldOfCode: Record<string, string> = {
  instructions_required: 'instructions',
  origins_required: 'allowed_origins',
  consent_required: 'rights_confirmed',
  media_required: 'media_url',
  voice_required: 'voice_name',
  face_required: 'face_id',
  interaction_capture_fields_required: 'interaction.capture_fields',
  interaction_scheduling_url_required: 'interaction.scheduling_url',
  interaction_image_domains_required: 'interaction.image_domains',
  interaction_canvas_components_required: 'interaction.canvas_components',
  interaction_agent_unavailable: 'interaction.agent_id',
  avatar_action_agent_unavailable: 'interaction.agent_id',
};

export function makeEditor(library: Library) {
  const { ctx, routes, memory } = library;
  const { accept, persist } = avatarSaving(library);
  /** The open avatar. Call this only while an avatar is open. */
  const open = () => memory.open!;
  const config = () => open().avatar.config;
  function paint() {
    if (memory.open) keep(memory.open);
    memory.paint();
  }

  /** Stores the unsaved changes under the avatar's id, which a new avatar gets at its first save. */
  function keep(of: OpenAvatar) {
    const { copyOf } = ctx.host;
    const place = copyOf('avatar', of.avatar.id, addressOf(of.avatar));
    if (of.copy.place.id !== place.id) {
      of.copy.end();
      of.voiceCopy.end();
      of.copy = openCopy(place, of.saved);
      of.voiceCopy = openCopy(copyOf('avatar voice', of.avatar.id, addressOf(of.avatar)), { name: '' });
    }
    of.voiceCopy.change({ name: of.recording.name });
    if (!of.newer) of.copy.mergeRecord(of.saved);
    of.copy.change(of.avatar.config);
  }

  function redraw() {
    if (memory.open) memory.open.drawing++;
    paint();
  }

  const isDirty = (of = open()) => !isSameConfig(of.avatar.config, of.saved) || !!of.recording.file;
  const isUnpublished = () => {
    const { id, revision, runtime } = open().avatar;
    return !id || runtime.publishedRevision !== revision || isDirty();
  };

  function change(key: string, value: unknown, { isDrawn = false } = {}) {
    const of = open();
    const isMarked = of.problem?.fields.some((field) => field.startsWith(key));
    const isBlock = key === 'interaction' || key === 'experience';
    if (isBlock && isMarked) of.problem = undefined;
    of.avatar = { ...of.avatar, config: { ...of.avatar.config, [key]: value } };
    if (isDrawn || (isBlock && isMarked)) redraw();
    else paint();
  }

  function fail(of: OpenAvatar, failure: unknown) {
    const code = codeOf(failure);
    const named = failure instanceof Issue && failure.fields.length ? failure.fields : [fieldOfCode[code]];
    const fields = named.filter((field): field is string => !!field && !!fieldTab(field));
    of.problem = { code, failure, fields };
    if (fields[0]) of.tab = fieldTab(fields[0])!;
  }

  /** Runs one action at a time. The tab, its controls and the close button are disabled meanwhile. */
  async function act(work: (of: OpenAvatar) => Promise<unknown>) {
    const of = open();
    if (of.isBusy) return;
    of.isBusy = true;
    of.problem = undefined;
    paint();
    try {
      await of.copy.send(() => work(of));
    } catch (failure) {
      fail(of, failure);
    }
    of.isBusy = false;
    redraw();
  }

  // saving the open avatar

  const save = () =>
    act(async (of) => {
      of.notice = undefined;
      await persist(of);
      of.notice = of.recording.file ? 'a:avatarCopy.savedWithLocalVoice' : 'a:avatarCopy.saved';
    });

  const publish = () =>
    act(async (of) => {
      of.notice = undefined;
      const { id, config: sent } = await persist(of, { isPublishing: true });
      const live = await routes.publish(id);
      accept(of, live, sent);
      const { status } = live.runtime;
      const told = `a:avatarCopy.${status}`;
      of.notice = word(told) ? (told as AvatarWord) : 'a:avatarCopy.done';
      if (status === 'active') of.tab = 'live';
    });

  const pause = () =>
    act(async (of) => {
      const { saved } = of;
      accept(of, await routes.pause(of.avatar.id), saved);
    });

  const duplicate = (name: string, onMade: () => void) =>
    act(async (of) => {
      if (!name) return;
      const from = isDirty(of) ? await persist(of) : of.avatar;
      const copy = await routes.duplicate(from.id, from.revision, name, memory.avatars);
      onMade();
      library.putFirst(copy);
      if (memory.open === of) openAvatar(copy);
    });

  // merging a version that was saved elsewhere

  library.onList((avatars) => {
    const of = memory.open;
    const row = of?.avatar.id && avatars.find(({ id }) => id === of.avatar.id);
    if (!of || !row || of.isBusy || row.revision < of.avatar.revision) return;
    if (row.revision > of.avatar.revision) follow(of, row);
    else of.avatar = { ...row, config: of.avatar.config };
  });

  function takeNewer() {
    const of = open();
    if (!of.newer) return;
    of.copy.end();
    Object.assign(of, { avatar: of.newer, saved: of.newer.config, newer: undefined, problem: undefined });
    redraw();
  }
  async function saveOverNewer() {
    const of = open();
    if (!of.newer) return;
    of.avatar = { ...of.newer, config: of.avatar.config };
    of.saved = of.newer.config;
    of.newer = undefined;
    of.copy.mergeRecord(of.saved);
    of.copy.keepMine();
    await save();
  }

  // opening and closing an avatar

  function openAvatar(row?: Avatar) {
    memory.open = openedAvatar(ctx.host.copyOf, row);
    paint();
  }

  async function close() {
    const of = open();
    if (of.isBusy) return;
    if (isDirty(of)) {
      const isSure = await ctx.confirmDo(
        t('a:operationsCopy.leave'),
        t('a:operationsCopy.leaveHelp'),
        t('a:operationsCopy.discard'),
      );
      if (!isSure) return;
      of.voiceCopy.end();
      endCopies(ctx.host.copyOf('avatar copy', of.avatar.id)); // drops the name typed for a duplicate
    }
    of.copy.end();
    memory.open = undefined;
    paint();
  }

  return {
    library,
    ctx,
    routes,
    open,
    config,
    paint,
    redraw,
    change,
    changeAll(values: Config) {
      const { avatar } = open();
      open().avatar = { ...avatar, config: { ...avatar.config, ...values } };
      redraw();
    },
    restore(to: Config) {
      open().avatar = { ...open().avatar, config: to };
      redraw();
    },
    goTo(tab: TabKey) {
      open().tab = tab;
      paint();
    },
    isDirty: () => isDirty(),
    isUnpublished,
    isRivedo: () => isRivedo(config()),
    /** Whether the avatar provider has made the face. After that, the appearance can't change. */
    isLocked: () => !!open().avatar.runtime.faceId,
    name: () => asText(config().name),
    fail(failure: unknown) {
      fail(open(), failure);
      redraw();
    },
    clearProblem() {
      open().problem = undefined;
    },
    dropRecording() {
      Object.assign(open(), { recording: noRecording, attempt: undefined, voice: { code: '', stage: '' } });
    },
    act,
    accept,
    persist,
    save,
    publish,
    pause,
    duplicate,
    takeNewer,
    saveOverNewer,
    /** Drops the owner's changes and shows the configuration that the platform has. */
    discard() {
      const of = open();
      of.copy.end();
      of.avatar = { ...of.avatar, config: of.saved };
      redraw();
    },
    openAvatar,
    close,
  };
}
