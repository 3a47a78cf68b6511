import { installFillGuard } from './fill-guard-hooks.ts';

installFillGuard();
