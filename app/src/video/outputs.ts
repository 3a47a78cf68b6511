/** The list of videos made on this computer. The app's window may play these, and no other files. */
import { createHash } from 'node:crypto';
import { extname, join, resolve } from 'node:path';
import { readJson, replaceFile } from '../foundation/json-file.ts';
import { asFields, textOrJson } from '../foundation/outside-values.ts';
import { serveFile } from '../foundation/serve-file.ts';
import { messageOf } from '../shared/error-mark.ts';
import { ownOrigin } from '../shared/own-origin.ts';
import { shell } from '../shell/index.ts';

interface OutputEntry {
  path: string;
  title: string;
  created_at: string;
}

const MOST_OUTPUTS = 400;
const playedBelow = '/videos/';

let outputs: Map<string, OutputEntry> | undefined;

const registryFile = () => join(shell.app.folder('profile'), 'video-outputs.json');

function knownOutputs(): Map<string, OutputEntry> {
  outputs ??= new Map(
    Object.entries(asFields(readJson(registryFile()))).map(([id, entry]) => {
      const { path, title, created_at } = asFields(entry);
      return [id, { path: textOrJson(path), title: textOrJson(title), created_at: textOrJson(created_at) }];
    }),
  );
  return outputs;
}

/** Adds a video to the list, and returns the address by which agents and the platform know it. */
export function publishOutput(file: string, title = ''): string {
  const path = resolve(file);
  const id = createHash('sha256').update(path).digest('hex').slice(0, 24);
  const known = knownOutputs();
  known.set(id, { path, title: title.slice(0, 160), created_at: new Date().toISOString() });
  const newest = [...known].sort(([, one], [, other]) => other.created_at.localeCompare(one.created_at));
  for (const [old] of newest.slice(MOST_OUTPUTS)) known.delete(old);
  try {
    replaceFile(registryFile(), JSON.stringify(Object.fromEntries(known)));
  } catch (failure) {
    // the video can still be played until the app quits
    console.error(`the list of videos was not saved: ${messageOf(failure)}`);
  }
  return `qvvideo://v/${id}${extname(path).toLowerCase()}`;
}

/** The address at which the main window plays a video; `viewUrl` comes from `publishOutput`. */
export const playerAddress = (viewUrl: string) => ownOrigin + playedBelow + viewUrl.split('/').at(-1);

/** Answers a request for a video. Returns undefined for all other addresses. */
export function answerVideo(request: Request): Promise<Response> | undefined {
  const { pathname } = new URL(request.url);
  if (!pathname.startsWith(playedBelow)) return undefined;
  const id = pathname.slice(playedBelow.length).replace(/\.[a-z\d]+$/i, '');
  const output = knownOutputs().get(id);
  return output ? serveFile(request, output.path) : Promise.resolve(new Response(null, { status: 404 }));
}
