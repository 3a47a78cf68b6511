// The parts that web screens share. For buttons, notes and rows use the CSS classes of
// `renderer/controls/` and `screens/host/host.css`.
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
  readNumber,
  SearchInput,
  Switch,
  TextInput,
  Tick,
} from './fields.tsx';
export { useFocusBack } from './focus-back.ts';
export { useRowsOnScroll } from './rows-on-scroll.ts';
export { Guard } from './guard.tsx';
export { LockedFields } from './locked-fields.tsx';
export { useSteadyRows } from './steady-rows.ts';
export { Icon } from './icon.tsx';
export { IconButton } from './icon-button.tsx';
export { EarlierChangesNote } from './earlier-changes-note.tsx';
export { Loaded, type LoadedProps } from './loaded.tsx';
export * from './badges-and-text.tsx';
export { ErrorLine, Failure, Outcome, Placeholder } from './notes.tsx';
export { Options } from './options.tsx';
export { ParsedText } from './parsed-text.tsx';
export { useInSight, useOneAction, type RunAction } from './one-action.ts';
export { useDialogSubject } from './dialog-subject.ts';
export { useOwnPosition } from './own-position.ts';
export { lastPage, Pager } from './pager.tsx';
export { usePaymentPage } from './payment-page.ts';
export { HeaderActions, Places } from './places.tsx';
export { Popover } from './popover.tsx';
export { RefreshButton } from './refresh-button.tsx';
export { SearchForm } from './search-form.tsx';
export { useSecretPanel } from './secret-panel.tsx';
export { Segments } from './segments.tsx';
export type { TableSort } from './sorting.ts';
export { isApproved, statusLabel, statusTone, toneOf } from './status.ts';
export { Table, type Column, type NarrowRow } from './table.tsx';
export { TabList } from './tabs.tsx';
export * from './times.ts';
export { useUnsavedWork } from './unsaved-work.ts';
export { RecordAround, useCopyOf, useWorkingCopy, type CopyState } from './working-copy.ts';
export { useStoredView, ViewToggle, type View } from './view-choice.tsx';
