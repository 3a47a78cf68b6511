// Adds the id of the owner's brain (their store of notebooks) to each call of this screen.
import { appInfo } from '../../../shared/app-info.ts';
import type { Route } from '../../../../shared/platform-path.ts';
import type {
  FormFields,
  Method,
  RecordAddress,
  ScreenUploadFile,
} from '../../../../shared/records/screen.ts';
import { asRecord, asText, type ScreenContext } from '../../host/index.ts';

export type BrainCalls = ReturnType<typeof brainCalls>;

export function brainCalls(ctx: ScreenContext) {
  let asked: Promise<string> | undefined;
  let known = '';

  /** The id of the owner's brain, which each request names. Read once, and again after a failure. */
  function scope() {
    const own = (asked ??= readScope(ctx));
    own.then(
      (id) => void (known = id),
      () => asked === own && (asked = undefined),
    );
    return own;
  }

  const headers = async () => ({ 'X-App-Id': await scope() });

  async function api(method: Method, path: string, body?: unknown) {
    return ctx.api(method, path, body, await headers());
  }

  return {
    scope,
    /** Where to read a record, to find out whether it still exists. Undefined until the brain's id is known. */
    recordAt: (path: Route): RecordAddress | undefined =>
      known ? { business: ctx.business, path, headers: { 'X-App-Id': known } } : undefined,
    api,
    get: (path: string) => api('GET', path),
    async upload(path: string, files: ScreenUploadFile[], fields?: FormFields) {
      return ctx.upload(path, files, fields, await headers());
    },
    /** For the few routes that take no brain's id. */
    plain: ctx.api,
  };
}

async function readScope(ctx: ScreenContext) {
  const [answer, { shared_brain_identities }] = await Promise.all([ctx.get('/api/auth/me'), appInfo()]);
  return scopeOf(answer, shared_brain_identities);
}

/**
 * The id of the user's brain. `answer` is the user's record, or has it as `user`. All users whose email addresses are
 * in `sharing` use the same brain.
 */
export function scopeOf(answer: unknown, sharing: string[]): string {
  const user = asRecord(asRecord(answer).user ?? answer);
  const plain = (address: unknown) => asText(address).trim().toLowerCase();
  if (plain(user.email) && sharing.map(plain).includes(plain(user.email))) return 'global_brain';
  return user.id ? `user_brain:${asText(user.id)}` : '';
}
