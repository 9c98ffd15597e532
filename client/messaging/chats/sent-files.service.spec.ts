import { TestBed } from '@angular/core/testing';
import { CloudFileService } from '@api/files/cloud-file.service';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { NEVER, of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { SentFilesService } from './sent-files.service';

const me = Object.assign(new User(), { id: 1, firstName: 'Ada' });
const ben = Object.assign(new User(), { id: 2, firstName: 'Ben', lastName: 'Okri' });
const [canteen, boats] = ['canteen', 'boats'].map((name, id) =>
  Object.assign(new Chat(), { id, name, type: ChatTypeEnum.Channel }),
);
const shares = (...channels: Chat[]) => of({ channels, conversations: [] });
const withBen = () =>
  of({ channels: [], conversations: [Object.assign(new Chat(), { members: [me, ben] })] });

afterEach(() => vi.useRealTimers());

it.each([
  ['names each chat once', [withBen(), shares(canteen, boats), shares(boats)], 'maybeLostIn Ben Okri, boats'],
  ['is silent about files that nobody else has', [shares(), shares(canteen)], ''],
  ['warns without names when it could not ask', [shares(), of(new ApiError())], 'maybeLost'],
  ['does not wait for ever', [shares(boats), NEVER], 'maybeLost'],
  ['does not ask for many', Array(11).fill(shares(boats)), 'maybeLost'],
  ['does not look into folders', [], 'maybeLost'],
])('%s', async (_name, answers, expected) => {
  vi.useFakeTimers();
  const sharedIn = vi.fn((id: number) => answers[id]);
  const instant = (key: string, { chats = '' } = {}) => `${key.split('.').at(-1)} ${chats}`.trim();
  TestBed.configureTestingModule({
    providers: [
      { provide: CloudFileService, useValue: { sharedIn } },
      { provide: TolvarinService, useValue: { userInfo: me } },
      { provide: TranslateService, useValue: { instant } },
    ],
  });
  const files = answers.map((_, id) => Object.assign(new CloudFile(), { id }));
  const warning = TestBed.inject(SentFilesService).warning(files, canteen);
  await vi.runAllTimersAsync();
  expect(await warning).toBe(expected);
});
