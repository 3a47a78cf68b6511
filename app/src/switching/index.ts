export {
  makeCaptureService,
  type CaptureService,
  type CaptureServiceOptions,
  type PauseNotice,
} from './service.ts';
