// The app builder's routes, and the records made from the answers. Each call names its app, so that switching apps
// can't mix up the calls.
import { route, type Route } from '../../../shared/platform-path.ts';
import type { HeaderValues, Method } from '../../../shared/records/screen.ts';
import { asRecord, asText, listIn } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';

export interface ListedApp {
  id: string;
  name: string;
}

export interface BuildMessage {
  role: 'user' | 'assistant';
  /** The text that is sent along with later requests, as part of the conversation so far. */
  content: string;
  /** The text as the owner reads it. */
  shown: string;
}

/** A saved version as the platform lists it. */
export interface AppSnapshot {
  id: string;
  timestamp: string;
  summary: string;
}

export interface OpenFile {
  path: string;
  content: string;
  type: string;
  /** Whether the file was deleted elsewhere after the owner had opened it. */
  isGone?: boolean;
}

interface BuildRequest {
  prompt: string;
  isTalk: boolean;
  history: BuildMessage[];
  /** The style of a new app, sent only with the app's first request. */
  style?: { id: string; palette: unknown };
  /** The platform carries out requests with the same id only once. */
  requestId: string;
}

export interface Publication {
  customDomain: string;
  subdomain: string;
  published: boolean;
  version: string;
}

export const listApps = async (ctx: MakingContext): Promise<ListedApp[]> =>
  listIn(await ctx.host.qv2.listApps(), 'apps').flatMap((entry) => {
    const { id, name } = asRecord(entry);
    return asText(id) ? [{ id: asText(id), name: asText(name) || asText(id) }] : [];
  });

export type AppRoutes = ReturnType<typeof appRoutes>;

export function appRoutes(ctx: MakingContext, appId: string) {
  const about = { 'X-App-Id': appId };
  const ask = (method: Method, path: Route, body?: unknown, headers?: HeaderValues) =>
    ctx.call(method, path, body, { ...about, ...headers });
  const get = (path: Route) => ask('GET', path);

  return {
    messages: async () => readMessages(await get(route`/api/session?limit=80`)) ?? [],

    async startBuild({ prompt, isTalk, history, style, requestId }: BuildRequest) {
      const body = {
        prompt,
        display_prompt: prompt,
        provider: 'auto',
        conversation_history: history.slice(-12).map(({ role, content }) => ({ role, content })),
        current_page: '',
        selected_file: '',
        discuss_only: isTalk,
        viewport_mode: 'desktop',
        stream_mode: 'lean',
        ...(style && { design_style_id: style.id, design_palette: style.palette ?? null }),
      };
      const headers = { 'X-Generation-Request-Id': requestId };
      const { job_id, app_id } = asRecord(await ask('SET', route`/api/generate/start-job`, body, headers));
      return { jobId: asText(job_id), appId: asText(app_id) };
    },
    /** The running build's id; empty if there is none. */
    async activeBuild() {
      const { job_id, id } = asRecord(await get(route`/api/generate/active-job`));
      return asText(job_id) || asText(id);
    },
    buildEvents: (jobId: string, after: number, onEvent: (data: unknown) => void) =>
      ctx.stream(
        'GET',
        route`/api/generate/job/${jobId}/stream?after=${after}`,
        null,
        (_name, data) => onEvent(data),
        about,
      ),
    buildStatus: async (jobId: string) =>
      asText(asRecord(await get(route`/api/generate/job/${jobId}/status`)).status),
    stopBuild: (jobId: string) => ask('SET', route`/api/generate/job/${jobId}/cancel`, {}),

    files: async () => filePaths(await get(route`/api/appfiles/tree`)),
    async file(path: string): Promise<OpenFile> {
      const { content, file_type } = asRecord(await get(route`/api/appfiles/content?path=${path}`));
      return { path, content: asText(content), type: asText(file_type) || 'file' };
    },
    saveFile: ({ path, content, type }: OpenFile) =>
      ask('SET', route`/api/appfiles`, { path, content, file_type: type }),
    deleteFile: (path: string) => ask('DELETE', route`/api/appfiles?path=${path}`),

    versions: async () =>
      listIn(await get(route`/api/snapshots`), 'snapshots').map((entry): AppSnapshot => {
        const { snapshot_id, message_index, timestamp, summary } = asRecord(entry);
        return {
          id: asText(snapshot_id) || asText(message_index),
          timestamp: asText(timestamp),
          summary: asText(summary),
        };
      }),
    async restore(version: string) {
      const answer = await ask('POST', route`/api/revert/${version}`, {});
      return { messages: readMessages(answer), undoId: asText(asRecord(answer).undo_id) };
    },
    undoRestore: async (undoId: string) =>
      readMessages(await ask('POST', route`/api/revert-undo/${undoId}`, {})),

    async publication(): Promise<Publication> {
      const [app, status] = (
        await Promise.all([get(route`/api/apps/${appId}`), get(route`/api/apps/${appId}/publish-status`)])
      ).map(asRecord);
      return {
        customDomain: app?.custom_domain_status === 'active' ? asText(app.custom_domain) : '',
        subdomain: asText(app?.subdomain),
        published: !!status?.published,
        version: asText(status?.version),
      };
    },
    setSubdomain: (subdomain: string) => ask('SET', route`/api/apps/${appId}/subdomain`, { subdomain }),
    publish: async () => asText(asRecord(await ask('POST', route`/api/apps/${appId}/publish`, {})).version),
  };
}

/** Reads the messages in an answer. Returns undefined if the answer has no list of messages. */
function readMessages(answer: unknown): BuildMessage[] | undefined {
  const { messages } = asRecord(answer);
  if (!Array.isArray(messages)) return undefined;
  return messages.flatMap((entry) => {
    const { role, content, display_prompt, displayContent } = asRecord(entry);
    const said = textOf(content);
    const own = textOf(display_prompt) || textOf(displayContent);
    if ((role !== 'user' && role !== 'assistant') || !(said || own).trim()) return [];
    return [{ role, content: said, shown: (role === 'user' && own) || said }];
  });
}

/** `content` may be a text, a record with a `text`, or a list of these. */
function textOf(content: unknown): string {
  if (Array.isArray(content))
    return content.map((part) => textOf(Array.isArray(part) ? '' : part)).join('\n');
  return typeof content === 'string' ? content : asText(asRecord(content).text);
}

/** Finds the files at any depth of the tree. */
function filePaths(tree: unknown): string[] {
  const found: string[] = [];
  const open = [tree];
  while (open.length) {
    for (const node of Object.values(asRecord(open.pop()))) {
      const { type, path } = asRecord(node);
      if (type === 'file' && asText(path)) found.push(asText(path));
      else if (node && typeof node === 'object') open.push(node);
    }
  }
  return found.sort((one, other) => one.localeCompare(other));
}
