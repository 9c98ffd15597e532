/*
 * Runs the device settings, the camera preview and the level meter in a real browser, with the
 * media devices replaced by fakes. The tests follow streams from opening to closing, the volume
 * from the slider to a playing element, and errors to the message for the user.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { CameraPreviewComponent } from './camera-preview.component';
import { DeviceSettingsComponent } from './device-settings.component';
import { colorDots, LevelMeterComponent } from './level-meter.component';
import { SpeakerService } from './speaker';

it('stores a choice only when it is saved, applies the volume to running sound, and leaves no device open', async () => {
  // Two cameras and two speakers, but no microphone.
  const devices = ['videoinput', 'audiooutput'].flatMap((kind) =>
    [1, 2].map((number) => ({ kind, deviceId: `${kind}${number}`, label: `${kind}${number}` })),
  );
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(devices as MediaDeviceInfo[]);
  // Requests for a device stay open until the test answers them, which lets it choose the order of
  // the answers.
  const opening: ((stream: MediaStream) => void)[] = [];
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(
    () => new Promise((open) => opening.push(open)),
  );
  const session = {
    preferredDevices: { audioOutputId: 'audiooutput2' },
    outputVolumes: { audiooutput2: '40' },
  };
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: TolvarinService, useValue: session },
    ],
  });
  // Without this the probe would end in null and no device would be listed.
  Object.assign(TestBed.inject(BrowserSupportService), { isVoipAvailable: true });
  const player = new Audio();
  const detach = TestBed.inject(SpeakerService).attach(player);
  const settings = TestBed.createComponent(DeviceSettingsComponent);

  // The preview has asked for the first camera. Choosing another one below leaves this request
  // outdated but still unanswered.
  await expect.poll(() => opening.length).toBe(1);
  await page.getByRole('combobox', { name: 'voip.video' }).click();
  await page.getByRole('option', { name: 'videoinput2' }).click();
  await page.getByRole('slider').fill('0');
  // Moving the slider alone changes neither the session nor the sound that is attached: 40 percent
  // is still 0.4.
  expect([session.outputVolumes, player.volume]).toEqual([{ audiooutput2: '40' }, 0.4]);
  await page.getByRole('button', { name: 'saveButton' }).click();
  expect(session.preferredDevices).toMatchObject({
    videoInputId: 'videoinput2',
    audioOutputId: 'audiooutput2',
  });
  await expect.poll(() => player.volume).toBe(0);
  detach();

  // The first camera answers only after the second.
  const streams = opening.map(() => document.createElement('canvas').captureStream());
  const states = () => streams.map((stream) => stream.getTracks()[0].readyState);
  for (const index of [1, 0]) opening[index](streams[index]);
  // The stream of the first camera arrives after the choice has moved on and is stopped at once,
  // while the second stays live until the component is destroyed.
  await expect.poll(states).toEqual(['ended', 'live']);
  settings.destroy();
  expect(states()).toEqual(['ended', 'ended']);
});

// Only a refused permission leads to asking again; other errors are reported. For a camera both
// calls receive false and true, though they work these out differently.
it.each([
  ['NotAllowedError', 'triggerAskingForInputPermissions'],
  ['NotReadableError', 'handlePermissionErr'],
] as const)('tells the user why a camera stays dark after a %s', async (name, told) => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', name));
  const support = { triggerAskingForInputPermissions: vi.fn(), handlePermissionErr: vi.fn() };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: BrowserSupportService, useValue: support }],
  });
  TestBed.createComponent(CameraPreviewComponent).componentRef.setInput('deviceId', 'camera');
  await expect.poll(() => support[told].mock.calls).toEqual([[false, true]]);
});

it('shows the level of a microphone', async () => {
  // The service is needed only when a device cannot be opened, so an empty object will do.
  TestBed.configureTestingModule({ providers: [{ provide: BrowserSupportService, useValue: {} }] });
  // Sound needs a gesture.
  await userEvent.keyboard('a');
  const context = new AudioContext();
  // An oscillator feeds this stream, which stands in for the microphone and gives a steady level.
  const microphone = context.createMediaStreamDestination();
  const voice = new OscillatorNode(context, { type: 'sawtooth' });
  voice.connect(microphone);
  voice.start();
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(microphone.stream);
  const meter = TestBed.createComponent(LevelMeterComponent);
  meter.componentRef.setInput('deviceId', 'microphone');
  const lit = () => (meter.nativeElement as HTMLElement).querySelectorAll('.dot:not(.clear)').length;
  // Silence lights a single dot, so more than ten can only come from the measured sound.
  await expect.poll(lit).toBeGreaterThan(10);
  await context.close();
});

// A mean of 163 gives 28.5, rounded to 29, so dots 0 to 29 are lit: 29 primary up to index 28, and
// one yellow. A mean of 220 gives 38.5, rounded to 39, which lights all 40 dots, with yellow up to
// index 36 and red for the last three.
it.each([
  [0, [1, 0, 0]],
  [163, [29, 1, 0]],
  [220, [29, 8, 3]],
])('lights the meter for a mean of %i', (mean, counts) => {
  const countOf = (state: string) => colorDots(mean).filter((dot) => dot === state).length;
  expect(['primary', 'yellow', 'red'].map(countOf)).toEqual(counts);
});
