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
  ['names each chat once, but not the one that the file lies in', shares(canteen, boats, boats), 'boats'],
  ['calls a conversation after the others in it', withBen(), 'Ben Okri'],
  ['is silent about a file that nobody else has', shares(canteen), ''],
  ['is silent when it could not ask', of(new ApiError()), ''],
  ['does not wait for ever', NEVER, ''],
])('%s', async (_name, answer, expected) => {
  vi.useFakeTimers();
  TestBed.configureTestingModule({
    providers: [
      { provide: CloudFileService, useValue: { sharedIn: () => answer } },
      { provide: TolvarinService, useValue: { userInfo: me } },
      { provide: TranslateService, useValue: { instant: (_key: string, { chats = '' }) => chats } },
    ],
  });
  const file = Object.assign(new CloudFile(), { folderType: 'channel', typeId: canteen.id });
  const note = TestBed.inject(SentFilesService).noteOn(file);
  await vi.runAllTimersAsync();
  expect(await note).toBe(expected);
});
