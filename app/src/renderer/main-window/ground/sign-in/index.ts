// Signing in and out: from the first request to the platform until the main view is shown, and back.
import './sign-in.css';
import { startBrowserCode } from './browser-code.ts';
import { startPassword } from './password.ts';
import { startSignInAgain } from './sign-in-again.ts';
import { startSignOut } from './sign-out.ts';

export { boot } from './boot.ts';
export { openMainView, renameOwner, whenSignedIn } from './main-view.ts';
export { signInAgain } from './sign-in-again.ts';
export { beforeSignOut, signOut } from './sign-out.ts';

export function startSignIn() {
  startBrowserCode();
  startPassword();
  startSignOut();
  startSignInAgain();
}
