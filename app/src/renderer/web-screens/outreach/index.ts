import { webScreen } from '../host/index.ts';
import './outreach.css';
import { AudiencePage } from './page.tsx';

export const { mount, words } = webScreen({ page: AudiencePage, hebrew: () => import('./words/he.json') });
