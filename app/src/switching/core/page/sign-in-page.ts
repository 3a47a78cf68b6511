// Recognises pages for signing in or for entering a code. Such pages are never captured.
import { isSignOutLabel } from '../safety.ts';

function isSeen(element: Element): boolean {
  if (element.checkVisibility?.({ opacityProperty: true, visibilityProperty: true }) === false) return false;
  const { width, height } = element.getBoundingClientRect();
  if (!width || !height) return false;
  for (let at: Element | null = element; at; at = at.parentElement) {
    const { display, visibility, opacity } = getComputedStyle(at);
    if (display === 'none' || visibility !== 'visible' || Number(opacity) === 0) return false;
  }
  return true;
}

const seenIn = (root: ParentNode, selector: string) =>
  [...root.querySelectorAll<HTMLInputElement>(selector)].filter(isSeen);

const rootsBelow = (root: ParentNode): ShadowRoot[] =>
  [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ?? []);

const wantsSecret = (root: ParentNode): boolean =>
  seenIn(root, 'input[type="password" i], input[autocomplete="one-time-code" i]').length > 0 ||
  rootsBelow(root).some(wantsSecret);

const CHALLENGE =
  /verify your identity|two.factor authentication|security verification|אימות זהות|אימות דו.שלבי|אמת את זהותך/i;
const PROMPT = /verification code|authentication code|security code|קוד אימות|קוד חד.פעמי/i;

function wantsCode(root: Document | ShadowRoot): boolean {
  const titles = seenIn(root, 'h1, h2, [role="heading"], [role="dialog"]').map((one) => one.innerText);
  const copy = root instanceof Document ? (root.body?.innerText ?? '') : (root.textContent ?? '');
  if (CHALLENGE.test(titles.join(' ').slice(0, 1500)) && PROMPT.test(copy.slice(0, 6000))) {
    const inputs = seenIn(root, 'input');
    const boxes = inputs.filter((one) => one.maxLength === 1 && /numeric|decimal/i.test(one.inputMode));
    const isCode = (one: HTMLInputElement) =>
      /^(?:otp|code|(?:verification|auth).?code)$/i.test(one.name || one.id) &&
      !/password|hidden/.test(one.type);
    if ((boxes.length >= 4 && boxes.length <= 8) || inputs.some(isCode)) return true;
  }
  return rootsBelow(root).some(wantsCode);
}

/** Only a page for somebody who is signed in offers to sign out. */
const offersSignOut = () =>
  seenIn(document, 'a, button, [role=button], [role=menuitem], [role=treeitem]').some((control) =>
    isSignOutLabel(control.innerText || control.ariaLabel || control.title),
  );

const isCalled = (words: string) =>
  new RegExp(`(?:^|/)(?:${words})(?=[/.]|$)`, 'i').test(location.pathname) ||
  new RegExp(`^#/?(?:${words})(?=[/?]|$)`, 'i').test(location.hash);

export function swIsAuthenticationPage(): boolean {
  if (wantsSecret(document) || wantsCode(document) || isCalled('oauth|sso|mfa')) return true;
  // in some applications, the address still names the sign-in page after the sign-in
  return isCalled('login|signin|sign-in') && !offersSignOut();
}

/** Whether the page's links contain the session: anybody who knows such an address is signed in. */
export const swLinksCarrySession = (): boolean =>
  [...document.links].some(
    ({ origin, pathname, search }) =>
      origin === location.origin && /[?&;](?:\w*sess(?:ion|id)\w*|sid)=[\w,.-]{8}/i.test(pathname + search),
  );
