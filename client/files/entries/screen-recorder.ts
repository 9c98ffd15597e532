export { type RecordingTarget, ScreenRecorder, targetKey } from '../upload-dialog/screen-recorder';
