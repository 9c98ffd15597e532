/*
 * Binds the ScreenRecorder token to the existing ScreenCapturerService, so that both names share
 * one state.
 */
import type { Provider } from '@angular/core';
import { ScreenRecorder } from '@files/entries/screen-recorder';
import { ScreenCapturerService } from '../screen/screen-capturer.service';

export const provideScreenRecorder = (): Provider => ({
  provide: ScreenRecorder,
  useExisting: ScreenCapturerService,
});
