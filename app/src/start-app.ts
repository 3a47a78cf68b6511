import { startApp } from './main.ts';

await startApp({ buildFolder: import.meta.dirname });
