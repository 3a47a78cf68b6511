import { webScreen } from '../host/index.ts';
import { TimeClockPage } from './page.tsx';
import './time-clock.css';
import { words as ownWords } from './words.ts';

export const { mount, words } = webScreen({ page: TimeClockPage, words: ownWords });
