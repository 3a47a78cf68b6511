// The design library: the owner picks a style, and the app builder starts a new app with it.
import './design-library.css';
import { screen } from '../kits/making/index.ts';
import { buildLibrary } from './library.ts';
import { words as ownWords } from './words.ts';

export const { words, mount } = screen({ words: ownWords, mount: buildLibrary });
