/** All that the start of the app knows of AI programs. The rest is read when it is first needed. */
import { rm } from 'node:fs/promises';
import { leftovers } from '../../foundation/leftovers.ts';
import type { SignInCardHandle, SignInRequest } from '../../shared/records/approval.ts';

/** A job's brief and bridge files hold the owner's conversation. */
export const jobFiles = leftovers<string[]>('job-files', (files) =>
  Promise.all(files.map((file) => rm(file, { force: true }))),
);

export const signInUi: {
  /** Null while no card can be shown. */
  show?(request: SignInRequest, openSignIn: () => unknown): SignInCardHandle | null;
} = {};

export function setSignInUi(keeper: typeof signInUi) {
  signInUi.show = keeper.show;
}
