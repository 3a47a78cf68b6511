export { cut } from '../shared/cut.ts';
