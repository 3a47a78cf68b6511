/** Sign-in, sign-out, and the owner's language. */
import { missingFonts } from '../foundation/missing-fonts.mjs';
import { resetPlacedPages } from '../pages/placed-pages.ts';
import { api } from '../platform/client.ts';
import { reauthorizeDevice } from '../session/local-action-service.ts';
import { sessionState } from '../session/session-state.ts';
import { cancelSignIn, signInByBrowser, signInByPassword } from '../session/sign-in-attempt.ts';
import { signOut } from '../session/sign-out.ts';
import { currentLang } from '../settings/main-words.ts';
import { saveConfig } from '../settings/settings-record.ts';
import { paintTrayMenu, paintTrayTooltip } from '../windows/tray.ts';
import { confirmBoot } from '../updates/updater.ts';
import { answer } from './registry.ts';

export function registerSessionChannels() {
  answer('session:state', () => {
    confirmBoot();
    return sessionState();
  });
  answer('session:disconnect', signOut);
  answer('device:reauthorize', reauthorizeDevice);
  answer('connect:start', signInByBrowser);
  answer('connect:password', signInByPassword);
  answer('connect:cancel', () => {
    cancelSignIn();
    return true;
  });
  answer('auth:set-language', (chosen) => {
    const lang = chosen || 'en';
    const before = currentLang();
    saveConfig({ ui_language: lang });
    if (currentLang() !== before) resetPlacedPages(); // the addresses of placed pages contain the language
    paintTrayMenu();
    paintTrayTooltip();
    void tellMissingFonts();
    return api('SET', '/api/auth/language', { lang }).catch(() => ({ ok: false }));
  });
}

/** Logs in English which fonts are missing, since a terminal without them can't show the owner's language. */
async function tellMissingFonts() {
  const fonts = await missingFonts([currentLang()]);
  if (!fonts.length) return;
  console.warn(
    `No font on this computer has the letters of this language. On Debian, install ${fonts.join(' ')}.`,
  );
}
