/** Uploads files of the message box, and asks for suggestions while the owner types. */
import { api, apiUpload } from '../platform/client.ts';
import type { AnswerOf, SentTo } from '../shared/channels.ts';
import { cut } from '../shared/cut.ts';
import { route } from '../shared/platform-path.ts';
import { MOST_ATTACHED_BYTES } from '../shared/records/chat.ts';
import { answer } from './registry.ts';

export function registerComposerChannels({ suggestionMs = 8000, earlyCancelMs = 60_000 } = {}) {
  const uploads = new Map<string, AbortController>();
  /** The controller that can abort an upload. Made when the upload begins, or when the upload is cancelled earlier. */
  function endOf(uploadId: string) {
    const end = uploads.get(uploadId) ?? new AbortController();
    uploads.set(uploadId, end);
    return end;
  }

  answer('attach:cancel', (uploadId) => {
    endOf(uploadId).abort();
    // if the upload has ended already, nothing else would delete the entry
    setTimeout(() => uploads.delete(uploadId), earlyCancelMs).unref();
  });
  answer('attach:upload', (agent, filename, mime, bytes, options) => {
    if (!(bytes instanceof Uint8Array) || bytes.length > MOST_ATTACHED_BYTES) {
      throw new Error('file too large (max 25MB)');
    }
    const uploadId = options?.uploadId ?? '';
    return apiUpload<AnswerOf<'attach:upload'>>(
      route`/api/agents/${agent}/attach`,
      filename || 'file',
      bytes,
      mime || 'application/octet-stream',
      options?.forMessage === true ? { purpose: 'message' } : {},
      uploadId ? { signal: endOf(uploadId).signal } : {},
    ).finally(() => uploads.delete(uploadId));
  });

  answer('composer:suggest', (...typed) =>
    api<AnswerOf<'composer:suggest'>>('POST', '/api/desktop/composer-suggest', suggestionRequest(...typed), {
      timeoutMs: suggestionMs,
    }).catch(() => ({ suggestions: [] })),
  );
}

function suggestionRequest(...[agent, text, lang, recent, surface]: SentTo<'composer:suggest'>) {
  return {
    agent_id: cut(agent, 80),
    text: cut(text, 1500),
    lang: cut(lang, 16),
    surface: surface === 'core' ? 'core' : '',
    recent: (Array.isArray(recent) ? recent : [])
      .slice(-8)
      .map((message) => ({ role: cut(message?.role, 16), content: cut(message?.content, 1200) })),
  };
}
