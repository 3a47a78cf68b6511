// What the window's page is made of, in the order in which it starts.
import '../look/base.css';
import './window.css';

import { startIcons } from '../look/icons.ts';
import { startSheets } from '../shared/sheets.ts';
import { startTooltip } from '../shared/tooltip.ts';
import { loadSidebar, startAgents } from './agents/index.ts';
import { startBusinesses } from './businesses/index.ts';
import { startConversations } from './conversations/index.ts';
import { startRun } from './run/index.ts';
import { startSettingsSheet } from './settings-sheet/index.ts';
import { boot, startSignIn } from './sign-in/index.ts';

startSheets();
startSettingsSheet();
startIcons();
startTooltip();
startSignIn();
startRun();
startBusinesses({ openAgents: loadSidebar });
startConversations();
startAgents();
void boot();
