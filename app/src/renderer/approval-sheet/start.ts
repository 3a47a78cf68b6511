// The page of the small window in the corner, which shows the first request that waits for the owner.
import '../look/base.css';
import '../controls/controls.css';
import './approval-sheet.css';
import { startErrorReports } from '../shared/error-reports.ts';
import { startClickGuard } from '../shared/presses.ts';
import { qv2 } from '../shared/qv2.ts';
import { followLanguage } from '../words/language-choice.ts';
import { askForHeight, keepHeightFitted } from './height.ts';
import { denyShownCard, render } from './sheet.ts';

startErrorReports();
startClickGuard();

// The window gets the height of its first card, which depends on the texts and fonts: they are loaded first.
await Promise.all([
  followLanguage(askForHeight),
  ...['Inter Variable', 'Heebo Variable'].map((face) => document.fonts.load(`1em "${face}"`, 'aא')),
]).catch((failure: unknown) => console.error('The sheet goes on without its faces', failure));

keepHeightFitted();
window.addEventListener('keydown', ({ key, repeat }) => {
  if (key === 'Escape' && !repeat) denyShownCard();
});
qv2.onApprovalUpdate(render);
render(await qv2.approvalState());
