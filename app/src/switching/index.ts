export { makeCaptureService, type CaptureService, type CaptureServiceOptions } from './service.ts';
export type { PauseNotice } from './pause-notice.ts';
