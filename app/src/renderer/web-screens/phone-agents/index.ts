import { webScreen } from '../host/index.ts';
import { VoiceFlowsPage } from './page.tsx';
import './panels.css';
import './phone-agents.css';

export const { mount, words } = webScreen({
  page: VoiceFlowsPage,
  hebrew: () => import('./words/he.json'),
});
