/*
 * Checks which media streams a permission request opens, given what has been granted before. Each
 * row fakes the device list and getUserMedia, makes one call and compares the recorded
 * constraints, so the test needs no real camera or microphone.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideTranslateService } from '@ngx-translate/core';
import { afterEach, expect, it, vi } from 'vitest';
import { BrowserSupportService } from './browser-support.service';

afterEach(() => void vi.restoreAllMocks());

it.each([
  { granted: 'videoinput', asked: [true, false], opened: [{ audio: true, video: false }] },
  { granted: 'audioinput', asked: [false, true], opened: [{ audio: false, video: true }] },
  { granted: 'audioinput', asked: [true, false], opened: [] },
  { granted: 'nothing', asked: [true, true], opened: [{ audio: true, video: true }] },
])(
  'opens only what is asked for and missing: $granted granted, asked $asked',
  async ({ granted, asked, opened }) => {
    // Browsers leave deviceId empty until access is granted, so the one entry with an id stands
    // for the granted kind.
    const devices = ['audioinput', 'videoinput'].map((kind) => ({
      kind,
      deviceId: kind === granted ? 'id' : '',
    }));
    vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockResolvedValue(devices as MediaDeviceInfo[]);
    const open = vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(new MediaStream());
    TestBed.configureTestingModule({
      providers: [provideRouter([]), provideTranslateService(), { provide: TolvarinService, useValue: {} }],
    });
    await TestBed.inject(BrowserSupportService).askForPermissionsAndReload(asked[0], asked[1]);
    // flat() joins the argument lists of the calls into one list of constraints; [] means that
    // nothing was opened.
    expect(open.mock.calls.flat()).toEqual(opened);
  },
);
