// Saved versions of the app that is open in the app builder: restoring one, and undoing the restore.
import { randomUUID } from 'node:crypto';
import { bringBack, saveVersion, type Contents, type Version } from '../apps/app-contents.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';

export function versionRoutes(contentsOf: (call: Call) => Contents) {
  const undos = new Map<string, Pick<Version, 'files' | 'messages'>>();
  let mayRestore = true;
  let more = 0;

  const controls = {
    allowRestoring: (isAllowed: boolean) => void (mayRestore = isAllowed),
    /** From now on, every app has at least `count` versions. Missing ones are added when its versions are requested. */
    holdVersions: (count: number) => void (more = count),
  };

  const routes: Routes = {
    'GET /api/snapshots': (call) => {
      const contents = contentsOf(call);
      for (let at = contents.versions.length; at < more; at++)
        saveVersion(contents, `Request ${at} is done, and its page shows it.`);
      const listed = contents.versions.map(({ files: _, messages: __, ...version }) => version);
      return { body: { snapshots: listed } };
    },
    'POST /api/revert/{version}': (call) => {
      const contents = contentsOf(call);
      if (!mayRestore) throw new Refusal(403, 'plan_required');
      const version = contents.versions.find(({ snapshot_id }) => snapshot_id === call.ids.version);
      if (!version) throw new Refusal(404, 'Version not found');
      const undo_id = randomUUID();
      undos.set(undo_id, saveVersion(contents, '⏪ Before a restore'));
      bringBack(contents, version);
      return { body: { messages: contents.messages, undo_id } };
    },
    'POST /api/revert-undo/{undo}': (call) => {
      const contents = contentsOf(call);
      const before = undos.get(call.ids.undo ?? '');
      if (!before) throw new Refusal(404, 'Nothing to undo');
      bringBack(contents, before);
      return { body: { messages: contents.messages } };
    },
  };
  return { routes, controls };
}
