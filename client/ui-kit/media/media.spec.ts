/*
 * Runs the three media directives on real elements and checks what ends up in them: the picture's
 * address, the background, the class, the playing position. The first two tests share one host
 * component, which setUp renders with a chosen file type and puts into the page; the third plays a
 * recording that it makes itself. Loading and timers are real, so the tests wait for a state to
 * come about.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { GifPlaybackDirective } from './gif-playback.directive';
import { ImageLoaderDirective } from './image-loader.directive';
import { PlayerDirective } from './player.directive';

const gif = 'data:image/gif;base64,R0lGODlhAQABAIAAAP8AAP///yH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [GifPlaybackDirective, ImageLoaderDirective],
  template: `
    <img
      width="20"
      height="20"
      alt=""
      [appGIFPlayback]="{ mime: mime() }"
      [src]="gif"
      (gifStopped)="stops.push($event)"
    />
    <div appImageLoader [imageLoader]="address()"></div>
  `,
})
class HostComponent {
  readonly gif = gif;
  readonly mime = signal('image/gif');
  readonly address = signal(gif);
  readonly stops: boolean[] = [];
}

/**
 * The type is set before the first rendering, so the picture's load handler already finds it.
 */
async function setUp(mime: string) {
  const fixture = TestBed.createComponent(HostComponent);
  fixture.componentInstance.mime.set(mime);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  const element: HTMLElement = fixture.nativeElement;
  return { fixture, host: fixture.componentInstance, element, image: element.querySelector('img')! };
}

it('stills an animated picture after its time, and plays it under the pointer', async () => {
  const moving = await setUp('image/gif');
  // For comparison: with a type other than GIF the load handler returns at once, so the address
  // stays and nothing is reported.
  const still = await setUp('image/png');
  const point = (type: string) => moving.image.dispatchEvent(new PointerEvent(type));
  // Leaving before the still picture exists does nothing; otherwise the reports below would begin
  // with one more true.
  point('pointerleave');
  expect(moving.image.src).toBe(gif);
  await vi.waitFor(() => expect(moving.image.src).toMatch(/^blob:/));
  const picture = await (await fetch(moving.image.src)).blob();
  expect(picture.type).toBe('image/jpeg');
  point('pointerenter');
  expect(moving.image.src).toBe(gif);
  point('pointerleave');
  expect(moving.image.src).toMatch(/^blob:/);
  expect(moving.host.stops).toEqual([true, false, true]);
  expect([still.image.src, still.host.stops]).toEqual([gif, []]);
});

it('shows the picture that was asked for last, once it is there', async () => {
  const { fixture, host, element } = await setUp('image/png');
  const box = element.querySelector('div')!;
  await vi.waitFor(() => expect(box.className).toBe('loaded'));
  expect(box.style.backgroundImage).toContain(gif);
  host.address.set(`${gif}#first`);
  await fixture.whenStable();
  // Loading the same address here and awaiting it gives the outdated picture time to arrive. Its
  // handler is dropped when the address changes, and the next address never loads, so the box has
  // to stay at the loading picture.
  const first = Object.assign(new Image(), { src: `${gif}#first` }).decode();
  host.address.set('data:,broken');
  await fixture.whenStable();
  await first;
  await fixture.whenStable();
  expect([box.style.backgroundImage.includes('loading'), box.className]).toEqual([true, '']);
});

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PlayerDirective],
  template: '<video appPlayer controls></video>',
})
class PlayerHostComponent {}

it('learns how long a recording is, and starts at its beginning', async () => {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const slices: Blob[] = [];
  recorder.ondataavailable = ({ data }) => slices.push(data);
  const isOver = new Promise((resolve) => (recorder.onstop = resolve));
  recorder.start(50);
  // Every attempt draws, since the canvas stream yields a frame when the canvas changes. The
  // attempts go on until six slices are in.
  await vi.waitFor(() => {
    context.fillRect(slices.length, 0, 9, 9);
    expect(slices.length).toBeGreaterThan(5);
  });
  recorder.stop();
  await isOver;

  const player = TestBed.createComponent(PlayerHostComponent).nativeElement.querySelector('video');
  const lengths: number[] = [];
  player.addEventListener('durationchange', () => lengths.push(player.duration));
  player.src = URL.createObjectURL(new Blob(slices));
  // Two changes of length are due: Infinity along with the metadata, then the real seconds once
  // the jump to the end has revealed them. The second one sends the player back to 0.
  await vi.waitFor(() => expect([player.currentTime, player.seeking, lengths.length]).toEqual([0, false, 2]));
  expect([lengths[0], lengths[1] < 60]).toEqual([Infinity, true]);
});
