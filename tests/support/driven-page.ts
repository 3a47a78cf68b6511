// The main window's page for journeys and pictures. Unlike the product's, it puts some internals on `window`.
import '../../app/src/renderer/main-window/start.ts';
import { desktopTheme } from '../../app/src/renderer/controls/theme-choice.ts';
import { closeEmbed, openEmbed, screens } from '../../app/src/renderer/main-window/frame/screens/index.ts';
import { destinations } from '../../app/src/renderer/main-window/ground/layout/index.ts';
import { SCREENS } from '../../app/src/renderer/screens/registry.ts';
import { framePainted } from '../../app/src/renderer/shared/frame-painted.ts';

const loadFilesScreen = () => import('./files-screen.ts');
const loadMakingScreen = () => import('./making-screen.ts');
const loadMessagesScreen = () => import('./messages-screen.tsx');
const loadWebScreen = () => import('./web-test-screen.tsx');

Object.assign(window, {
  loadFilesScreen,
  loadMakingScreen,
  loadMessagesScreen,
  loadWebScreen,
  destinations,
  SCREENS,
  screens,
  openEmbed,
  closeEmbed,
  desktopTheme,
  framePainted,
});
