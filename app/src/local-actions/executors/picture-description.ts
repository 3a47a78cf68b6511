import { apiUpload } from '../../platform/client.ts';
import { segment } from '../../shared/platform-path.ts';

/** The platform's description of a picture; empty if that fails. Rejects only when aborted. */
export async function describePicture(
  agentId: string,
  { name, jpeg, caption }: { name: string; jpeg: Buffer; caption: string },
  signal: AbortSignal,
): Promise<string> {
  if (!agentId) return '';
  try {
    const { text } = await apiUpload<{ text?: string }>(
      `/api/agents/${segment(agentId)}/attach`,
      name,
      new Uint8Array(jpeg),
      'image/jpeg',
      { caption, purpose: 'screen' },
      { signal },
    );
    return String(text ?? '');
  } catch (failure) {
    signal.throwIfAborted();
    console.error(`the upload of ${name} failed: ${(failure as Error).message}`);
    return '';
  }
}
