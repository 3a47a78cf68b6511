export { makeCaptureService, type CaptureService, type CaptureServiceOptions } from './service.ts';
