export { webScreen } from './web-screen.tsx';
