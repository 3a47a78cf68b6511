// What every web screen is made of. Buttons, notes and rows are the window's own: use their classes.
import './kit.css';
import { speakHebrewOf } from '../runtime/speech.ts';

speakHebrewOf(() => import('./words/he.json'));

export { useWideScreen } from './box-width.ts';
export { deferredFeature } from './deferred-feature.tsx';
export { Dialog } from './dialog.tsx';
export { Field, NumberInput, ParsedInput, readNumber, Switch, TextInput } from './fields.tsx';
export { Guard } from './guard.tsx';
export { Icon } from './icon.tsx';
export { Loaded, type LoadedProps } from './loaded.tsx';
export { ErrorLine, Placeholder } from './notes.tsx';
export { HeaderActions, Places } from './places.tsx';
export { Table, type Column, type PhoneRow } from './table.tsx';
