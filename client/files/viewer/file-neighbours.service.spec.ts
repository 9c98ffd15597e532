import { TestBed } from '@angular/core/testing';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { CloudFolderService, type Listing } from '@api/files/cloud-folder.service';
import { type MessagePaging, MessageService } from '@api/messages/message.service';
import { ChannelTypeEnum, Chat } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { CloudFile } from '@core/models/files/cloud-file';
import { FolderType } from '@core/models/files/cloud-item';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { of } from 'rxjs';
import { describe, expect, it } from 'vitest';
import { ComponentSourceEnum, FileNeighboursService, storageEntry } from './file-neighbours.service';
import { FileViewDirection, mergeEntries } from './file-view-entries';

const file = (id: number, uploaded: number, mxcUri = '') =>
  Object.assign(new CloudFile(), { id, uploaded, mxcUri, folderType: FolderType.Personal });

describe("the viewer's list", () => {
  it('goes by date before id, and holds each file once, with or without an id', () => {
    const [late, early, first, second] = [
      file(1, 90),
      file(2, 10),
      file(0, 20, 'mxc://a'),
      file(0, 30, 'mxc://b'),
    ];
    const again = [file(2, 95), file(7, 20, 'mxc://a')];
    const merged = mergeEntries([late, second, first].map(storageEntry), [...again, early].map(storageEntry));
    expect(merged.map((entry) => entry.file)).toEqual([early, first, second, late]);
  });

  it('leaves no gap among more files of one second than a page holds', async () => {
    const batch = Array.from({ length: 40 }, (_, at) => file(at + 2, 100));
    const stored = [file(1, 50), ...batch, file(42, 200)];
    const get = (_id: number, { after, before, offset = 0, limit = 0 }: Listing) => {
      const matching = before
        ? stored.filter(({ uploaded }) => uploaded < Number(before)).reverse()
        : stored.filter(({ uploaded }) => uploaded >= Number(after));
      const files = matching.slice(offset, offset + limit);
      return of({ files, received: files.length });
    };
    TestBed.configureTestingModule({
      providers: [
        { provide: CloudFolderService, useValue: { get } },
        ...[MessageService, BroadcastsService, FileFactoryService].map((provide) => ({
          provide,
          useValue: {},
        })),
      ],
    });
    const source = { kind: ComponentSourceEnum.FileStorage, chat: null, file: batch[20] } as const;
    const sides = await Promise.all(
      Object.values(FileViewDirection).map((side) =>
        TestBed.inject(FileNeighboursService).load(source, new Date(100_000), side),
      ),
    );
    expect(mergeEntries(...(sides as never[])).map((entry) => entry.file.id)).toEqual(
      stored.map(({ id }) => id),
    );
  });

  it('finds the files of a channel with device keys, whose server does not know them', async () => {
    const history = Array.from({ length: 500 }, (_, at) =>
      Object.assign(new Message(), {
        id: at,
        time: new Date(at * 1000),
        files: at % 240 ? [] : [file(at, at)],
      }),
    );
    const getMessages = (_: Chat, { since, before, offset, limit = 0, onlyWithFiles }: MessagePaging) => {
      const matching = before ? history.slice(0, Number(before)).reverse() : history.slice(Number(since));
      const from = Number(offset);
      const items = onlyWithFiles ? [] : matching.slice(from, from + limit);
      return of({ items, received: items.length });
    };
    TestBed.configureTestingModule({
      providers: [
        { provide: MessageService, useValue: { getMessages } },
        ...[CloudFolderService, BroadcastsService, FileFactoryService].map((provide) => ({
          provide,
          useValue: {},
        })),
      ],
    });
    const chat = Object.assign(new Chat(), { channelType: ChannelTypeEnum.Encrypted });
    const source = { kind: ComponentSourceEnum.Chat, chat } as const;
    const sides = await Promise.all(
      Object.values(FileViewDirection).map((side) =>
        TestBed.inject(FileNeighboursService).load(source, new Date(240_000), side),
      ),
    );
    expect(mergeEntries(...(sides as never[])).map((entry) => entry.file.id)).toEqual([0, 240, 480]);
  });
});
