// A second conversation beside the open one. Whatever needs a decision is answered in the main pane.
import './split-view.css';

export { startSplitView } from './split-view.ts';
