/*
 * Runs the real capturer and chooser together against a fake shell that lists two screens and one
 * window. The first request is closed without a choice, the second picks the window. A spy stands
 * in for getUserMedia, so its arguments show which source was captured.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ScreenCapturerService } from './screen-capturer.service';
import { ScreensharingChooseScreenComponent } from './screensharing-choose-screen.component';

const source = (id: string, thumbnail = 'data:image/png;base64,') => ({ id, name: id, thumbnail });

it("captures the source that the user picks from the shell's list, and nothing when they close it", async () => {
  const sources = {
    screens: [source('left'), source('far', 'https://far.example/')],
    windows: [source('editor')],
  };
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: ShellBridgeService, useValue: { shellBridge: { getMediaSources: async () => sources } } },
    ],
  });
  const stream = new MediaStream();
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(stream);
  const capturer = TestBed.inject(ScreenCapturerService);
  // Has to exist before the first request, because the capturer's subject keeps nothing for later
  // subscribers.
  TestBed.createComponent(ScreensharingChooseScreenComponent);
  const start = page.getByRole('button', { name: 'start' });

  const closed = capturer.startRecording(null);
  await page.getByRole('radio', { name: 'left' }).click();
  // The far screen's thumbnail is no data URL, so one of the two screens is left.
  expect(page.getByRole('radio').elements()).toHaveLength(1);
  // Closing answers null although a source was picked, so no stream is requested and the recording
  // does not start.
  await userEvent.keyboard('{Escape}');
  expect(await closed).toBe(false);
  expect(capture).not.toHaveBeenCalled();

  const chosen = capturer.getDisplayMedia();
  await page.getByRole('radio', { name: 'left' }).click();
  await page.getByRole('tab', { name: 'windows' }).click();
  // Changing the tab has dropped the pick of the left screen.
  await expect.element(start).toBeDisabled();
  await page.getByRole('radio', { name: 'editor' }).click();
  await start.click();
  expect(await chosen).toBe(stream);
  expect(capture.mock.calls).toMatchObject([
    [{ audio: false, video: { mandatory: { chromeMediaSourceId: 'editor' } } }],
  ]);
});
