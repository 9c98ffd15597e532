/*
 * Checks what the smaller API services send and, in two places, what becomes of the answers. The
 * tables given to `testCalls` pair a call on the service with the path and the form fields
 * expected for it, and for contracts and terms also with the host. Form values are text, so ids,
 * flags and lists appear there as strings. The tests written out in full use an `ApiHarness` with
 * prepared answers: one looks at what gets logged, the other at how contracts are read.
 */
import { loadSettings } from '@core/environment/settings';
import { LoggerService } from '@core/logging/logger.service';
import { MessageTextStyle } from '@core/models/chats/message';
import { ApiNotificationsService } from './account/api-notifications.service';
import { BroadcastsService } from './broadcasts/broadcasts.service';
import { ContractsService } from './company/contracts.service';
import { GeoLocationService } from './account/geo-location.service';
import { LinkService } from './messages/link.service';
import { TagsService } from './messages/tags.service';
import { TermsService } from './auth/terms.service';
import { ApiHarness, testCalls } from './testing/api-harness';
import { TranslateServiceApi } from './messages/translate-api.service';

// Member and file ids travel as one JSON text, `[4, 5]` as `'[4,5]'`, and a message without files
// still sends `'[]'`. The two time limits differ: `since` is given as a number and keeps its
// fraction, 1700000000.5, while the `before` date of 1,700,000,009,900 ms is cut down to whole
// seconds, 1700000009, not rounded up.
testCalls(BroadcastsService, {
  list: [(s) => s.list(), '/broadcast/list', {}],
  create: [(s) => s.create('Team', [4, 5]), '/broadcast/create', { name: 'Team', members: '[4,5]' }],
  rename: [(s) => s.rename(2, 'Crew'), '/broadcast/rename', { list_id: '2', name: 'Crew' }],
  delete: [(s) => s.delete(2), '/broadcast/delete', { list_id: '2' }],
  add: [(s) => s.add(2, [4]), '/broadcast/add', { list_id: '2', members: '[4]' }],
  remove: [(s) => s.remove(2, [4]), '/broadcast/remove', { list_id: '2', members: '[4]' }],
  listMembers: [
    (s) => s.listMembers(2),
    '/broadcast/list_members',
    { list_id: '2', sorting: '["first_name_asc","last_name_asc"]' },
  ],
  content: [
    (s) => s.content(2, { limit: 20, offset: 0 }),
    '/broadcast/content',
    { list_id: '2', offset: '0', limit: '20', fields: '', only_messages_having_files: 'false' },
  ],
  'content with files before a time': [
    (s) =>
      s.content(2, {
        since: 1_700_000_000.5,
        before: new Date(1_700_000_009_900),
        fields: ['a', 'b'],
        onlyWithFiles: true,
      }),
    '/broadcast/content',
    {
      list_id: '2',
      timestamp: '1700000000.5',
      before_timestamp: '1700000009',
      fields: 'a,b',
      only_messages_having_files: 'true',
    },
  ],
  send: [(s) => s.send(2, 'Hello'), '/broadcast/send', { list_id: '2', text: 'Hello', files: '[]' }],
  'send markdown and files': [
    (s) => s.send(2, 'Hello', [8], { v: 1, style: MessageTextStyle.Markdown }),
    '/broadcast/send',
    { list_id: '2', text: 'Hello', files: '[8]', metainfo: '{"v":1,"style":"md"}' },
  ],
});

// Without arguments `get` asks for the first 20 notifications.
testCalls(ApiNotificationsService, {
  get: [(s) => s.get(), '/notifications/get', { limit: '20', offset: '0' }],
  count: [(s) => s.count(), '/notifications/count', {}],
  delete: [(s) => s.delete(7), '/notifications/delete', { notification_id: '7' }],
});

// The address holds `?`, `=` and `&` to show that it arrives as one value and is not split into
// further fields.
testCalls(LinkService, {
  crawl: [(s) => s.crawl('https://a.test/?b=c&d'), '/link/details', { link: 'https://a.test/?b=c&d' }],
  short: [(s) => s.short('https://a.test'), '/link/short', { link: 'https://a.test' }],
});

// The test passes no language; `de` comes from the `userLanguage` of the session.
testCalls(TranslateServiceApi, {
  translate: [(s) => s.translate('Hello'), '/translate/auto', { text: 'Hello', language: 'de' }],
});

it('logs neither the addresses in messages nor their translations', async () => {
  const ephemeral = vi.fn<LoggerService['ephemeral']>();
  // The prepared answers contain the word that is searched for below, in a title, in addresses and
  // in a translation, so a logged answer shows up as well as a logged request address.
  const harness = new ApiHarness([{ provide: LoggerService, useValue: { ephemeral } }])
    .answer('/link/details', { details: { title: 'Soup today', url: 'https://a.test/soup' } })
    .answer('/link/short', { short: 'https://b.test/soup' })
    .answer('/translate/auto', { translation: 'Soup today' });
  await harness.result(harness.inject(LinkService).crawl('https://a.test/soup'));
  await harness.result(harness.inject(LinkService).short('https://a.test/soup'));
  await harness.result(harness.inject(TranslateServiceApi).translate('Suppe'));
  // Waits for one log entry per request. Without this the check below could pass merely because
  // nothing had been logged yet.
  await vi.waitFor(() => expect(ephemeral).toHaveBeenCalledTimes(3));
  // Searching the serialized calls finds the word at any depth of the logged data, and ignoring
  // case covers both `Soup today` and `/soup`.
  expect(JSON.stringify(ephemeral.mock.calls)).not.toMatch(/soup/i);
});

testCalls(GeoLocationService, { getLocation: [(s) => s.getLocation(), '/location/get', {}] });

testCalls(TagsService, {
  listing: [(s) => s.listing(), '/tags/listing', {}],
  create: [(s) => s.create('urgent'), '/tags/create', { tag_name: 'urgent' }],
  addToMessage: [(s) => s.addToMessage(2, 9), '/tags/addToMessage', { tag_id: '2', message_id: '9' }],
  removeFromMessage: [
    (s) => s.removeFromMessage(2, 9),
    '/tags/removeFromMessage',
    { tag_id: '2', message_id: '9' },
  ],
});

describe('contracts and terms', () => {
  const host = 'https://contracts.test';
  // The data URL holds the settings themselves, so no server is needed to load them. The host must
  // be set before the calls below run, as they are expected to go there.
  beforeAll(() => loadSettings(`data:application/json,{"contractServiceBaseUrl":"${host}"}`));
  // Loads empty settings so that the contract host does not outlast this block.
  afterAll(() => loadSettings('data:application/json,{}'));

  // Expected in the contract and the terms requests alike, though no call below passes these
  // values.
  const edition = { product: 'tolvarin', language: 'de' };
  const signer = {
    firstName: 'Ada',
    lastName: 'Berg',
    zip: '30159',
    city: 'Hannover',
    street: 'Am Markt 1',
    country: 'DE',
    company: 'Berg KG',
  };
  // The address is one JSON text, so the order of its keys counts: `company` comes first here
  // although `signer` names it last. The two names stay out of it and are sent as fields of their
  // own.
  const address =
    '{"company":"Berg KG","street":"Am Markt 1","city":"Hannover","zip":"30159","country":"DE"}';

  testCalls(ContractsService, {
    status: [(s) => s.status(3), '/contracts/status', { company_id: '3', ...edition }, { host }],
    details: [
      (s) => s.details(8, 3),
      '/contracts/details',
      { contract_id: '8', company_id: '3', ...edition },
      { host },
    ],
    sign: [
      (s) => s.sign(8, 3, signer),
      '/contracts/sign',
      { ...edition, contract_id: '8', company_id: '3', first_name: 'Ada', last_name: 'Berg', address },
      { host },
    ],
  });

  // The terms requests name the product a second time, as `provider`.
  const provider = { provider: 'tolvarin', ...edition };
  testCalls(TermsService, {
    status: [(s) => s.status(), '/terms/status', provider, { host }],
    details: [(s) => s.details(6), '/terms/details', { ...provider, term_id: '6' }, { host }],
    accept: [
      (s) => s.accept(6, { accepted: true, allowContact: false, allowThirdparty: true }),
      '/terms/accept',
      { ...provider, term_id: '6', accepted: 'true', contact: 'false', thirdparty: 'true' },
      { host },
    ],
  });

  it('keeps the latest signature of a contract', async () => {
    // The first contract was never signed: `last_signed` 0 has to become null, not a date in 1970.
    // The second has two signatures, of which the last in the list is to be kept. Ids arrive as
    // text and are expected as numbers.
    const harness = new ApiHarness().answer('/contracts/status', {
      contracts: [
        { id: '1', last_signed: 0, signatures: [] },
        { id: '2', last_signed: 1_700_000_000, signatures: [{ id: 1 }, { id: 2, first_name: 'Ada' }] },
      ],
    });
    const contracts = await harness.result(harness.inject(ContractsService).status(3));
    // Seconds become milliseconds: 1,700,000,000 turns into `new Date(1_700_000_000_000)`.
    expect(contracts).toMatchObject([
      { id: 1, lastSigned: null, signature: null },
      { id: 2, lastSigned: new Date(1_700_000_000_000), signature: { id: 2, firstName: 'Ada' } },
    ]);
  });
});
