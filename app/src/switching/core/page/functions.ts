// All functions that a capture runs inside the captured application's pages. The build turns each into source text
// together with everything that it uses. Arguments and answers are plain data. Read the children, texts and id of an
// element by the functions of `shared/plain.ts`: if a form has a field named "children" or "id", `form.children` or
// `form.id` is that field.
export { swA11yTree } from './a11y-tree.ts';
export { swClearSubStamps } from './clear-stamps.ts';
export { swClick, swElementCenter, swFramePlace, swIsNumbered, swPlaceAround } from './clicking.ts';
export { swFrameworkProbe, swJqueryHandlers, swScriptInventory, swStateProbe } from './code.ts';
export { swHardenDialogs } from './dialogs.ts';
export {
  swCookieNames,
  swDocumentResponse,
  swFetchAssets,
  swFrameInfo,
  swOuterHtml,
  swVisibleText,
} from './evidence.ts';
export { swClearFill, swFillForm, swRestoreStorage, swStorageSnapshot } from './fill-form.ts';
export {
  swArmSubmitGuard,
  swDisarmSubmitGuard,
  swDrainSubmitGuard,
  swFillCanary,
  swFillGuardState,
} from './fill-guard.ts';
export { swFingerprint, swRestamp } from './fingerprint.ts';
export { swGridProbe } from './grid-probe.ts';
export { swGridRead, swGridScroll } from './grid-read.ts';
export { swHud, swHudVisible } from './hud.ts';
export { swCompletedNetworkRequests, swDrainNetHook, swNetworkReadiness } from './network.ts';
export { swDismissOverlay, swOverlayControls } from './overlays.ts';
export { swPageReadiness } from './readiness.ts';
export { swCollectPage } from './record/collect-page.ts';
export { swScrollInfo, swScrollInnerPanes, swScrollTo } from './scrolling.ts';
export { swKeepCovered, swShownSecrets } from './shown-secrets.ts';
export { swIsAuthenticationPage, swLinksCarrySession } from './sign-in-page.ts';
export { swStyledDom } from './styled-dom.ts';
export { swStylesheetsText } from './stylesheets.ts';
