/*
 * Checks the requests that three services send and what they make of the answers. The tables pair
 * a call with the path and form fields it must produce. The tests below them script answers on an
 * ApiHarness of their own, inject a service from it and look at the result or at what was sent.
 * Form values are compared as strings, so ids, limits and times stand in quotes.
 */
import { FolderSorting, UploadedFilesScope } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { ApiError } from '@core/request/api-error';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { CloudFileService } from './cloud-file.service';
import { CloudFolderService } from './cloud-folder.service';
import { ShareService } from './share.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

const ownSpace = { type: 'personal', type_id: '1' };
const channel = { type: FolderType.Channel, typeId: 5 };
/**
 * The 900 milliseconds show that the time is cut to full seconds: 1700000001 is expected, where
 * rounding would give 1700000002.
 */
const second = new Date(1_700_000_001_900);

// A typeId of null counts as none given, so create still sends type_id 1. Sorting goes out as
// JSON, hence the inner quotes of the default and the brackets of a list, while fields are joined
// with commas. Parent 0 in move must arrive as '0' and not be dropped as empty.
testCalls(CloudFolderService, {
  breadcrumbs: [
    (s) => s.breadcrumbs(4),
    '/folder/getBreadcrumbs',
    { folder_id: '4', type_id: '1', type: 'personal' },
  ],
  create: [
    (s) => s.create('Plans', 4, { type: FolderType.Personal, typeId: null }),
    '/folder/create',
    { folder_name: 'Plans', parent_id: '4', type_id: '1', type: 'personal' },
  ],
  delete: [(s) => s.delete(4), '/folder/delete', { folder_id: '4' }],
  'get the top of the own space': [
    (s) => s.get(),
    '/folder/get',
    { folder_id: '0', ...ownSpace, folder_only: 'no', sorting: '"id_desc"', fields: '' },
  ],
  'get a page of a channel': [
    (s) =>
      s.get(4, {
        ...channel,
        foldersOnly: true,
        offset: 0,
        limit: 50,
        search: 'plan',
        sorting: [FolderSorting.CreatedDesc],
        fields: ['id', 'name'],
        after: second,
        before: 1_700_000_100,
      }),
    '/folder/get',
    {
      folder_id: '4',
      type: 'channel',
      type_id: '5',
      folder_only: 'yes',
      offset: '0',
      limit: '50',
      search: 'plan',
      sorting: '["created_desc"]',
      fields: 'id,name',
      timestamp: '1700000001',
      before_timestamp: '1700000100',
    },
  ],
  info: [(s) => s.info(4), '/folder/info', { folder_id: '4', type_id: '1' }],
  move: [(s) => s.move(4, 0), '/folder/move', { folder_id: '4', parent_id: '0' }],
  quota: [(s) => s.quota(), '/file/quota', ownSpace],
  rename: [(s) => s.rename(4, 'New'), '/folder/rename', { folder_id: '4', name: 'New' }],
  setSync: [(s) => s.setSync(4, '/home/a'), '/folder/set_sync_status', { folder_id: '4', path: '/home/a' }],
  deleteSync: [(s) => s.deleteSync(4, 9), '/folder/delete_sync', { folder_id: '4', sync_id: '9' }],
  listUploadedFiles: [
    (s) => s.listUploadedFiles(UploadedFilesScope.Chats),
    '/folder/list_uploaded_files',
    { type: 'chats', search: '', offset: '0', limit: '100', sorting: '["id_asc"]' },
  ],
});

// A single id is wrapped, so 3 is sent as [3]. Fields are a JSON list here, unlike the
// comma-joined ones of /folder/get.
testCalls(CloudFileService, {
  'delete one': [(s) => s.delete(3), '/file/delete', { file_ids: '[3]' }],
  'delete some': [(s) => s.delete([3, 4]), '/file/delete', { file_ids: '[3,4]' }],
  info: [(s) => s.info(3), '/file/info', { file_id: '3' }],
  infos: [(s) => s.infos([3, 4]), '/file/infos', { file_ids: '[3,4]', fields: '' }],
  'infos with fields': [
    (s) => s.infos([3], ['name']),
    '/file/infos',
    { file_ids: '[3]', fields: '["name"]' },
  ],
  move: [(s) => s.move(3, 4), '/file/move', { file_id: '3', parent_id: '4' }],
  rename: [(s) => s.rename(3, 'a.txt'), '/file/rename', { file_id: '3', name: 'a.txt' }],
  copy: [
    (s) => s.copy(3, 4, FolderType.Conversation, 5),
    '/file/copy',
    { file_id: '3', folder_id: '4', type: 'conversation', type_id: '5' },
  ],
  sharedIn: [(s) => s.sharedIn(3), '/file/shares', { file_id: '3' }],
  storePreviewImage: [
    (s) => s.storePreviewImage(3, 'aGk='),
    '/file/storePreviewImage',
    { file_id: '3', content: 'aGk=' },
  ],
});

// An id given as null must not appear in the form at all, and the password appears only when one
// was passed.
testCalls(ShareService, {
  create: [(s) => s.create(3, null), '/share/create', { file_id: '3' }],
  'create with a password': [
    (s) => s.create(null, 4, 'pass'),
    '/share/create',
    { folder_id: '4', password: 'pass' },
  ],
  delete: [(s) => s.delete(3, null), '/share/delete', { file_id: '3' }],
  get: [(s) => s.get(null, 4), '/share/get', { folder_id: '4' }],
  getOrCreate: [(s) => s.getOrCreate(3, null), '/share/get', { file_id: '3' }],
  reactivate: [(s) => s.reactivate(3, null), '/share/reactivate', { file_id: '3' }],
  revoke: [(s) => s.revoke(3, null), '/share/revoke', { file_id: '3' }],
  getShareLinkFileDetails: [(s) => s.getShareLinkFileDetails(3), '/share/get', { file_id: '3' }],
  getShareLinkFolderDetails: [(s) => s.getShareLinkFolderDetails(4), '/share/get', { folder_id: '4' }],
});

describe('listing folders and uploads', () => {
  it('marks the folders that this very device mirrors', async () => {
    // In both folders is_sync_folder disagrees with the expected result. The device ids in syncs
    // decide: folder 1 is synced by device-1, folder 2 only by device-2.
    const folder = [
      { id: 1, is_sync_folder: false, syncs: [{ id: 8, device_id: 'device-1' }] },
      { id: 2, is_sync_folder: true, syncs: [{ id: 9, device_id: 'device-2' }] },
    ];
    const harness = new ApiHarness().answer('/folder/get', { content: { folder, permission: 'rw' } });
    const content = await harness.result(harness.inject(CloudFolderService).get(4, channel));
    // The answer has no files, which must read as an empty list. It lacks folderId and typeId too;
    // these match the arguments of the call.
    expect(content).toMatchObject({
      folder: [
        { id: 1, isSyncFolder: true },
        { id: 2, isSyncFolder: false },
      ],
      files: [],
      permission: 'rw',
      folderId: 4,
      typeId: 5,
    });
  });

  it('keeps the order of the uploads and tells how many the server listed', async () => {
    const harness = new ApiHarness()
      .answer('/folder/list_uploaded_files', { files: [{ id: '7' }, { id: '8' }, { id: '9' }] })
      .answer('/file/infos', { files: [{ id: 9, ext: 'PNG' }, { id: 7 }] });
    const uploads = await harness.result(
      harness.inject(CloudFolderService).listUploadedFiles(UploadedFilesScope.Personal),
    );
    // The details came back as 9, then 7, with 8 missing. So 8 is dropped and 7 stands first
    // again, as in the listing, while received still counts all 3 listed ids. The extension PNG is
    // recognised in capitals.
    expect(uploads).toMatchObject({
      files: [{ id: 7 }, { id: 9, fileType: 'image' }],
      folder: [],
      received: 3,
    });
    // The ids arrived as strings and must be sent on as numbers, without quotes.
    expect(harness.sent[1].form).toEqual({ file_ids: '[7,8,9]' });
  });
});

it('lets the shell count the storage again after a deletion', async () => {
  const updateCachedQuota = vi.fn();
  const shell = { provide: ShellBridgeService, useValue: { shellBridge: { updateCachedQuota } } };
  const harness = new ApiHarness([shell]);
  await harness.result(harness.inject(CloudFileService).delete(3));
  await harness.result(harness.inject(CloudFolderService).delete(4));
  expect(updateCachedQuota).toHaveBeenCalledTimes(2);
});

it('makes a public link only where there is none', async () => {
  // The two answers to /share/get are used in turn: first a link with id 5, then a share without
  // an id, which must lead to /share/create and id 6.
  const harness = new ApiHarness()
    .answer('/share/get', { share: { id: 5 } }, { share: {} })
    .answer('/share/create', { share: { id: 6 } })
    .answer('/share/revoke', { success: true });
  const shares = harness.inject(ShareService);
  expect(await harness.result(shares.getOrCreate(3, null))).toMatchObject({ id: 5 });
  expect(await harness.result(shares.getOrCreate(3, null))).toMatchObject({ id: 6 });
  // A success flag is not enough here: without a share in the answer the result is an ApiError.
  expect(await harness.result(shares.revoke(3, null))).toBeInstanceOf(ApiError);
});
