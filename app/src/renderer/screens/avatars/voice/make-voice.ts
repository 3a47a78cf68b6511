// Makes a personal voice in two steps: saves the avatar, then sends the recording for that revision. After a lost
// answer the same recording is sent with the same request id, which makes no second voice.
import type { Editor } from '../editor/editor.ts';
import { codeOf } from '../words.ts';
import { noRecording, recordingIssue } from './recording.ts';

export async function makeVoice(editor: Editor): Promise<void> {
  const { open, routes, redraw, library } = editor;
  const before = open();
  const { isVoiceUncertain } = before.avatar.runtime;
  const issue = isVoiceUncertain ? 'voice_confirmation_required' : recordingIssue(before.recording);
  if (issue) {
    before.tab = 'appearance';
    before.voice = { code: issue, stage: '' };
    return redraw();
  }

  await editor.act(async (of) => {
    const { recording } = of;
    of.notice = undefined;
    of.voice = { code: '', stage: 'voiceSaving' };
    of.tab = 'appearance';
    redraw();
    try {
      const { requestId } = recording;
      if (of.attempt?.requestId !== requestId) {
        const { id, revision } = await editor.persist(of);
        of.attempt = { requestId, id, revision };
      }
      of.voice.stage = 'voiceSending';
      redraw();
      const base = of.saved;
      const made = await routes.makeVoice(of.attempt.id, recording, of.attempt.revision);
      editor.accept(of, made, base);
      const { voice_id, voice_name } = made.config;
      of.avatar = { ...of.avatar, config: { ...of.avatar.config, voice_id, voice_name } };
      of.attempt = undefined;
      of.recording = noRecording;
      of.voice = { code: '', stage: '', notice: 'a:avatarCopy.voiceCreated' };
    } catch (failure) {
      of.voice = { code: '', stage: '' };
      const code = codeOf(failure);
      if (code === 'origins_required') throw failure;
      if (code === 'stale_revision') {
        of.attempt = undefined;
        if (!of.newer) await library.reload();
        const newer = library.rowOf(of.avatar.id);
        if (newer && newer.revision > of.avatar.revision) of.newer = newer;
      }
      of.voice = { code, failure, stage: '' };
    }
  });
}
