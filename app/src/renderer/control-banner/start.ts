// The strip on the screen while an agent controls the computer. The texts come in the page's address.
import '../look/base.css';
import '../controls/controls.css';
import './control-banner.css';
import { appLanguage, writingDirection } from '../../shared/languages.ts';
import { $, el } from '../shared/element.ts';
import { startErrorReports } from '../shared/error-reports.ts';
import { qv2 } from '../shared/qv2.ts';

startErrorReports();

const { agent = '', goal, text, stop, lang } = Object.fromEntries(new URLSearchParams(location.search));
const page = document.documentElement;
page.lang = lang || 'en';
page.dir = writingDirection(appLanguage(page.lang));

$('banner-text').append(text || `${agent} is controlling this computer now`);
// the agent wrote the goal; `bdi` keeps a right-to-left text from reordering the sentence before it
if (goal) $('banner-text').append(' · ', el('bdi', '', goal));
if (stop) $('banner-stop').textContent = stop;
$('banner-stop').onclick = () =>
  qv2.controlStop().catch((failure) => console.error('The stop failed', failure));
