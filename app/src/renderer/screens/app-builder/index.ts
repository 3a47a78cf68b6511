// The app builder: an app is made in a conversation, looked into, taken back and published.
import './studio.css';
import { screen } from '../kits/making/index.ts';
import { buildStudio } from './builder.ts';
import { words as ownWords } from './words.ts';

export const { words, mount } = screen({ words: ownWords, mount: buildStudio });
