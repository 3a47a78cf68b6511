export { endSleepingScreens, webScreen } from './web-screen.tsx';
