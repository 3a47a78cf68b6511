import { startApp } from './launch.ts';

await startApp({ buildFolder: import.meta.dirname });
