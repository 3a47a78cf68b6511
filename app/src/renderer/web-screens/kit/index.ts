// What every web screen is made of. Buttons, notes and rows are the window's own: use their classes.
import './kit.css';
import { speakHebrewOf } from '../runtime/speech.ts';

speakHebrewOf(() => import('./words/he.json'));

export { useAsShown } from './as-shown.ts';
export { BackButton } from './back-button.tsx';
export { useWideScreen, WideBox } from './box-width.ts';
export { ColumnPreferencesProvider, ColumnsPicker, type ColumnViews } from './column-choice.tsx';
export { useConfirmDialog } from './confirm.ts';
export { deferredFeature } from './deferred-feature.tsx';
export { Dialog } from './dialog.tsx';
export {
  Field,
  NumberInput,
  numberText,
  ParsedInput,
  ParsedText,
  readNumber,
  Switch,
  TextInput,
} from './fields.tsx';
export { useFocusBack } from './focus-back.ts';
export { Guard } from './guard.tsx';
export { HeldFields } from './held-fields.tsx';
export { useHeldPlaces } from './held-places.ts';
export { Icon } from './icon.tsx';
export { KeptLine } from './kept-line.tsx';
export { Loaded, type LoadedProps } from './loaded.tsx';
export * from './marks.tsx';
export { ErrorLine, Outcome, Placeholder } from './notes.tsx';
export { useInSight, useOneAction, type RunAction } from './one-action.ts';
export { useOpened } from './opened.ts';
export { useOwnPosition } from './own-position.ts';
export { lastPage, Pager } from './pager.tsx';
export { usePaymentPage } from './payment-page.ts';
export { HeaderActions, Places } from './places.tsx';
export { Popover } from './popover.tsx';
export { RefreshButton } from './refresh-button.tsx';
export { SearchForm } from './search-form.tsx';
export { useSecretPanel } from './secret-panel.tsx';
export type { TableSort } from './sorting.ts';
export { statusLabel, statusTone } from './status.ts';
export { Table, type Column, type PhoneRow } from './table.tsx';
export { TabList } from './tabs.tsx';
export * from './times.ts';
export { useUnsavedWork } from './unsaved-work.ts';
export { RecordAround, useCopyOf, useWorkingCopy, type CopyState } from './working-copy.ts';
export { useStoredView, ViewToggle, type View } from './view-choice.tsx';
