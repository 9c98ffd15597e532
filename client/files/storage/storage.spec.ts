/*
 * Exercises the storage service together with its uploads, item actions and list table, with the
 * server APIs, dialogs, upload queue and chat lookup replaced by fakes. Each test first calls
 * setUp, which configures the TestBed and returns the fakes beside the real FileAndFolderService,
 * then scripts the answers it needs and checks what reached the fakes. Selector results and the
 * spies on the Dialogs prototype are shared between tests, so they are undone after each one.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { CloudFileService } from '@api/files/cloud-file.service';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { ChannelTypeEnum, Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { CloudFolder } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { EncryptionService } from '@crypto/encryption.service';
import { Dialogs } from '@kit/modal/dialogs';
import { ChatService } from '@messaging/chats/chat.service';
import { SentFilesService } from '@messaging/chats/sent-files.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { provideStore } from '@ngrx/store';
import { firstValueFrom, NEVER, of, Subject } from 'rxjs';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { DownloadService } from '../download/download.service';
import { PendingUploadsService } from '../upload-dialog/pending-uploads.service';
import { ResumableFileUploadService } from '../upload/resumable-file-upload.service';
import { FileViewService } from '../viewer/file-view.service';
import { CloudItemActions } from './cloud-item-actions';
import { CloudListTableManager } from './cloud-list-table-manager';
import { FileAndFolderService } from './file-and-folder.service';
import { StorageUploads } from './storage-uploads';

/**
 * The defaults are the uneventful case: every delete succeeds, dialogs close without a result and
 * confirmations are declined. A test overrides only the answers it is about. Folder calls have no
 * default, so a test that navigates must script them first.
 */
function setUp() {
  const fakes = {
    files: { delete: vi.fn((_ids: number[]) => of<true | ApiError>(true)) },
    folders: { info: vi.fn(), breadcrumbs: vi.fn(), get: vi.fn() },
    messages: { showError: vi.fn(), showToastError: vi.fn(), showNotice: vi.fn(async () => undefined) },
    queue: { addFiles: vi.fn(async () => []) },
    chats: { forceFindChat: vi.fn() },
    downloads: { saveFile: vi.fn() },
    open: vi.spyOn(Dialogs.prototype, 'open').mockResolvedValue(undefined),
    confirm: vi.spyOn(Dialogs.prototype, 'confirm').mockResolvedValue(false),
  };
  // The store is provided without reducers, so the active company comes from this forced selector
  // result. Its encryptsFiles flag is on for all tests here.
  selectActiveCompany.setResult({ encryptsFiles: true } as never);
  TestBed.configureTestingModule({
    providers: [
      provideStore(),
      CloudItemActions,
      StorageUploads,
      { provide: CloudFileService, useValue: fakes.files },
      { provide: CloudFolderService, useValue: fakes.folders },
      { provide: GlobalDialogMessageService, useValue: fakes.messages },
      { provide: ResumableFileUploadService, useValue: fakes.queue },
      { provide: ChatService, useValue: fakes.chats },
      { provide: DownloadService, useValue: fakes.downloads },
      { provide: FileViewService, useValue: {} },
      { provide: SentFilesService, useValue: { noteOn: async () => '' } },
      { provide: Router, useValue: { navigate: vi.fn() } },
      {
        provide: TolvarinService,
        useValue: { clientUISettings: { customSortingConfig: { criteria: 'id' } } },
      },
      { provide: ObjectChangeSocketService, useValue: { fileChanged$: NEVER, folderChanged$: NEVER } },
      {
        provide: EncryptionService,
        useValue: { decryptSecret: async (key: string) => (key === 'good' ? KEY : null) },
      },
    ],
  });
  // Injected last, because the TestBed accepts no further providers once something has been
  // injected from it.
  return { ...fakes, storage: TestBed.inject(FileAndFolderService) };
}

/**
 * The decryptSecret fake hands out this array for the secret 'good' and null for anything else, so
 * a test picks a readable or an unreadable chat key by the string alone.
 */
const KEY = new Uint8Array(32);
/**
 * Assigning onto a real instance keeps the methods and accessors of the class, which a plain
 * object literal would lack.
 */
const file = (fields: Partial<CloudFile>) => Object.assign(new CloudFile(), fields);
/**
 * An encrypted closed channel with id 5 unless the fields say otherwise: they are assigned last
 * and so win over the defaults.
 */
const channel = (fields: Partial<Chat>) =>
  Object.assign(
    new Chat(),
    { id: 5, type: ChatTypeEnum.Channel, channelType: ChannelTypeEnum.Closed, encrypted: true },
    fields,
  );

// The forced results live on the selectors themselves, not in the TestBed, and would otherwise
// leak into the next test.
afterEach(() => {
  selectActiveCompany.clearResult();
  selectPermissions.clearResult();
  vi.restoreAllMocks();
});

describe('the file storage', () => {
  it('deletes in batches, and reports only what the server confirmed', async () => {
    const { storage, files, messages } = setUp();
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    // Only the first two batches are scripted. The third call falls back to the default from setUp
    // and succeeds, so the failure sits between two successes and must not stop the run.
    files.delete.mockReturnValueOnce(of(true)).mockReturnValueOnce(of(new ApiError()));
    const items = Array.from({ length: 250 }, (_, id) => file({ id }));
    // Subscribed before the deletion starts, so that no emission is missed. It takes the first
    // emission only, so the ids from both confirmed batches have to arrive together in one report.
    const deleted = firstValueFrom(storage.$deleted);
    await storage.deleteItems(items);
    expect(files.delete.mock.calls.map(([ids]) => ids.length)).toEqual([100, 100, 50]);
    // Cutting 100 entries from index 100 removes ids 100 to 199, the refused batch, and leaves 150
    // of the 250.
    expect((await deleted).map(({ id }) => id)).toEqual(items.map(({ id }) => id).toSpliced(100, 100));
    expect(messages.showError).toHaveBeenCalledExactlyOnceWith(GlobalErrorKey.NoAnswer);
  });

  it('drops a late answer about a folder that was left', async () => {
    const { storage, folders } = setUp();
    const late$ = new Subject();
    const [first, second] = [1, 2].map((id) => Object.assign(new CloudFolder(), { id }));
    folders.info.mockImplementation((id) => of(id === 1 ? first : second));
    // The trail of folder 1 stays open while that of folder 2 answers at once, so the older answer
    // arrives after the newer one.
    folders.breadcrumbs.mockImplementation((id) => (id === 1 ? late$ : of([second])));
    storage.changeFolder(1);
    storage.changeFolder(2);
    late$.next([first]);
    late$.complete();
    expect(await firstValueFrom(storage.currentFolder$)).toBe(second);
    // Had the late trail been accepted, it would have replaced this with the first folder.
    expect(storage.parentFolders$.value).toEqual([second]);
  });

  it('keeps all rows at a change, though the server sends fewer at once than asked for', () => {
    const { folders } = setUp();
    selectPermissions.setResult(null);
    let stored = Array.from({ length: 130 }, (_, id) => file({ id, name: `${id}` }));
    const folder = [Object.assign(new CloudFolder(), { id: 1, name: 'plans' })];
    folders.get.mockImplementation((_, { offset, limit }: { offset: number; limit: number }) => {
      // The fake server caps a batch at 50 whatever limit is asked for: 130 files come as 50, 50
      // and 30. A table that advanced its offset by the requested limit could skip rows.
      const files = stored.slice(offset, offset + Math.min(limit, 50));
      return of({ files, folder, permission: 'rw', received: files.length });
    });
    const handlers = {
      open: vi.fn(),
      act: vi.fn(),
      mayActivateSync: () => false,
      mayRemoveSync: () => false,
    };
    const table = TestBed.runInInjectionContext(() => new CloudListTableManager(false, handlers));
    table.initialize();
    // Far more calls than the three batches need, so calls after the end of the list must add
    // nothing.
    for (const _ of stored) table.loadNextBatch();
    // 130 files and one folder. Every answer repeats the folder, yet it may be listed only once.
    expect(table.model.data()).toHaveLength(131);
    stored = stored.slice(1);
    // The refresh has to gather all loaded rows again across several capped answers: 129 files and
    // the folder make 130. The fake answers synchronously, so nothing is awaited.
    table.refresh();
    expect(table.model.data()).toHaveLength(130);
  });

  it('leaves folders that were deleted while the line was down, and tells it once', () => {
    const { storage, folders, messages } = setUp();
    const trail = [1, 2, 3].map((id) => Object.assign(new CloudFolder(), { id }));
    const gone = new ApiError().deserialize({ value: 'FAILED', short_message: 'no_permission' });
    folders.breadcrumbs.mockReturnValue(of(trail));
    // The folder object is passed along because the info fake has no answer until the next
    // statement.
    storage.changeFolder(3, trail[2]);
    // Folders 2 and 3 are both gone, so the nearest one on the trail that still answers is folder
    // 1. Two lost levels must still give a single notice.
    folders.info.mockImplementation((id) => of(id === 1 ? trail[0] : gone));
    storage.reloadFolder();
    expect(storage.getFolderId()).toBe(1);
    expect(messages.showNotice).toHaveBeenCalledOnce();
  });

  it("never uploads into an encrypted chat's storage in the clear, or without a message to carry the key", async () => {
    const { storage, queue, open } = setUp();
    const uploads = TestBed.inject(StorageUploads);
    const picked = [new File(['text'], 'a.txt')];
    // Sets the target that the last assertion expects: the top folder 0 of channel 5.
    storage.openStorage(FolderType.Channel, 5);
    // The key exists but decrypts to null. The user has to be told, rather than the file being
    // sent unencrypted.
    await uploads.uploadFiles(picked, channel({ key: 'damaged' }));
    expect(open.mock.lastCall?.[1]).toMatchObject({ text: 'dashboard.cloud.maxFiles.noChatKey' });
    const deviceEncrypted = channel({ channelType: ChannelTypeEnum.Encrypted });
    await uploads.uploadFiles(picked, deviceEncrypted);
    // For a device-encrypted channel the files are set aside under that chat instead of being
    // queued, and can be taken from there.
    expect(TestBed.inject(PendingUploadsService).take(deviceEncrypted)).toEqual(picked);
    // 101 picks, one of them empty, bring up the dialog even though the key is readable.
    await uploads.uploadFiles(
      [...Array(100).fill(picked[0]), new File([], 'empty')],
      channel({ key: 'good' }),
    );
    expect(open.mock.lastCall?.[1]).toEqual({ text: 'dashboard.cloud.maxFiles.description2', files: [] });
    // Covers all three attempts above. The call below then shows that the queue is reached once
    // nothing stands in the way.
    expect(queue.addFiles).not.toHaveBeenCalled();

    await uploads.uploadFiles(picked, channel({ key: 'good' }));
    expect(queue.addFiles).toHaveBeenCalledWith(picked, 0, 'channel', 5, KEY, FileEncryptionMethod.Old);
  });

  it('offers to delete a file only when its key is really lost', async () => {
    const { chats, downloads, confirm } = setUp();
    const actions = TestBed.inject(CloudItemActions);
    const permission = { read: true, write: true, delete: true };
    const locked = { encrypted: true, folderType: FolderType.Channel, typeId: 5, folderId: 9, permission };
    // No chat answer is scripted yet, so this file must get by without asking to delete, whatever
    // the lookup gives.
    await actions.downloadFile(file({ ...locked, mxcUri: 'mxc://a' }));
    // Consumed in order by the next two downloads: first a failed lookup, which proves nothing
    // about the key, then a channel whose key is readable.
    chats.forceFindChat.mockResolvedValueOnce(new ApiError()).mockResolvedValueOnce(channel({ key: 'good' }));
    await actions.downloadFile(file(locked));
    await actions.downloadFile(file(locked));
    expect(chats.forceFindChat).toHaveBeenLastCalledWith(5, ChatTypeEnum.Channel);
    // Of the three attempts exactly one gets as far as saving, and none offers to delete.
    expect(downloads.saveFile).toHaveBeenCalledOnce();
    expect(confirm).not.toHaveBeenCalled();

    // Null means the chat was looked up and not found, unlike an ApiError. Only then is the key
    // lost and the question justified.
    chats.forceFindChat.mockResolvedValueOnce(null);
    await actions.downloadFile(file(locked));
    expect(confirm).toHaveBeenCalledOnce();
  });
});
