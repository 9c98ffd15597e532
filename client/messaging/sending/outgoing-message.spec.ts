import { TestBed } from '@angular/core/testing';
import { GeoLocation } from '@core/models/chats/message';
import { SetSendLocationAction } from '@core/store/send-location';
import { Store } from '@ngrx/store';
import { MessagingHarness } from '../testing/messaging-harness';
import { makeFileToSend } from './outgoing-message';
import { OutgoingMessageService } from './outgoing-message.service';

it('gives messages the position of the user for as long as they want it', async () => {
  const harness = new MessagingHarness();
  const [here, chosen] = [new GeoLocation(), new GeoLocation()];
  harness.server.getLocation = () => here;
  const messages = harness.inject(OutgoingMessageService);
  const store = TestBed.inject(Store);
  expect(messages.createMessage('Hello').location).toBeNull();
  store.dispatch(new SetSendLocationAction(true));
  await expect.poll(() => messages.createMessage('Hello').location).toBe(here);
  expect(messages.createMessage('Hello', null, null, { location: chosen }).location).toBe(chosen);
  store.dispatch(new SetSendLocationAction(false));
  expect(messages.createMessage('Hello').location).toBeNull();
});

it('tells the kinds of files by their names', () => {
  const kinds = ['Holiday.JPG', 'clip.webm', 'song.mp3', 'report.pdf', 'README'].map((name) => {
    const { ext, fileType, hasPreview, preview } = makeFileToSend(new File(['x'], name));
    return [ext, fileType, hasPreview, !!preview];
  });
  expect(kinds).toEqual([
    ['jpg', 'image', true, true],
    ['webm', 'video', true, true],
    ['mp3', 'audio', false, true],
    ['pdf', 'file', false, false],
    ['', 'file', false, false],
  ]);
});
