// The app builder: create an app in a conversation, edit its files, restore versions, publish it.
import './app-builder.css';
import { screen } from '../kits/making/index.ts';
import { buildStudio } from './builder.ts';
import { words as ownWords } from './words.ts';

export const { words, mount } = screen({ words: ownWords, mount: buildStudio });
