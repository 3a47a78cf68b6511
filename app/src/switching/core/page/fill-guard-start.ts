import { installFillGuard } from './fill-guard-roads.ts';

installFillGuard();
