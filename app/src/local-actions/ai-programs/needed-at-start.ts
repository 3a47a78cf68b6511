/** The few parts of the code for AI programs that are needed when the app starts. All other parts are loaded later. */
import { rm } from 'node:fs/promises';
import { leftovers } from '../../foundation/leftovers.ts';
import type { SignInCardHandle, SignInRequest } from '../../shared/records/approval.ts';

/** A job's temporary files, which contain the owner's conversation. After a crash the next start deletes them. */
export const jobFiles = leftovers<string[]>('job-files', (files) =>
  Promise.all(files.map((file) => rm(file, { force: true }))),
);

export const signInUi: {
  /** Shows the owner a card with a button that opens the program's sign-in. Returns null if no card can be shown. */
  show?(request: SignInRequest, openSignIn: () => unknown): SignInCardHandle | null;
} = {};

export function setSignInUi(keeper: typeof signInUi) {
  signInUi.show = keeper.show;
}
