import { expect, type Page } from '@playwright/test';
import { findChromium } from '../../tools/chromium';

/** For `test.use`: a browser whose camera, microphone and screen give moving pictures and beeps without asking. */
export const withFakeDevices = {
  launchOptions: {
    executablePath: findChromium(),
    args: [
      '--use-fake-device-for-media-stream=fps=10',
      '--use-fake-ui-for-media-stream',
      '--allow-loopback-in-peer-connection',
    ],
  },
};

interface Watched {
  openedTracks: MediaStreamTrack[];
}

/** Notes every track that the page opens, from its next load on. */
export async function watchTracks(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = ((window as unknown as Watched).openedTracks = []);
    for (const name of ['getUserMedia', 'getDisplayMedia'] as const) {
      const open = navigator.mediaDevices[name].bind(navigator.mediaDevices);
      navigator.mediaDevices[name] = async (constraints: MediaStreamConstraints) => {
        const stream = await open(constraints);
        tracks.push(...stream.getTracks());
        return stream;
      };
    }
  });
}

/** The tracks that the page opened, each as "audio live", "video ended" and so on. */
export const openedTracks = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    (window as unknown as Watched).openedTracks.map(({ kind, readyState }) => `${kind} ${readyState}`),
  );

export const expectNoLiveTrack = (page: Page): Promise<void> =>
  expect.poll(async () => (await openedTracks(page)).filter((track) => track.endsWith('live'))).toEqual([]);

/** Makes camera and screen tiny from the next load on, for tests in which many pages encode and decode video. */
export async function shrinkVideo(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const small = { width: { max: 160 }, height: { max: 90 }, frameRate: { max: 5 } };
    for (const name of ['getUserMedia', 'getDisplayMedia'] as const) {
      const open = navigator.mediaDevices[name].bind(navigator.mediaDevices);
      navigator.mediaDevices[name] = ({ video, ...others }: MediaStreamConstraints = {}) =>
        open({ ...others, video: !!video && { ...(video === true ? {} : video), ...small } });
    }
  });
}
