import { build } from './build.mjs';

export const setup = () => build();
