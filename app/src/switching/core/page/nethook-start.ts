import { installNetHook } from './nethook.ts';

installNetHook();
