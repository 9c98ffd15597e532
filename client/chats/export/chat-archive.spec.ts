/*
 * Checks the export of messages: the CSV text, the list of attachments, the file names and the
 * division into several zips. Messages go through archiveOf, whose records feed the CSV stream and
 * whose attachments name the files to pack.
 */
import { Message } from '@core/models/chats/message';
import { CloudFile } from '@core/models/files/cloud-file';
import { expect, it } from 'vitest';
import { archiveOf, getMsgFileName, splitZipFilesToMultipleZips } from './chat-archive';
import { chatExportCsvStream } from './chat-export-csv';

const file = (id: number, name: string) => Object.assign(new CloudFile(), { id, name });

it('writes one row for each message, quoted only where needed, and takes every attachment once', async () => {
  const sent = {
    sender: { id: 2, first_name: 'Mara', last_name: 'L' },
    channel_id: 5,
    time: 1700000000.123456,
  };
  // The semicolon in the second name is also the column separator, so the files column of the
  // first row must be quoted.
  const [plan, list] = [file(7, 'plan.png'), file(8, 'a;b.txt')];
  // Encrypted ones hold whatever their sender wrote.
  const location = { latitude: '-1.5', longitude: '=2' };
  const archive = archiveOf([
    new Message().deserialize({ ...sent, id: 1, text: 'say "hi"\nnow', files: [plan, list] }),
    new Message().deserialize({ ...sent, id: 2, text: '=1 ä ', files: [plan], location }),
  ]);
  // By default the decoder drops a leading byte order mark; ignoreBOM keeps it, so one in front of
  // "id" would fail the comparison.
  const bytes = await new Response(chatExportCsvStream(archive.records)).bytes();
  // Programs look for the columns by their names, the first included.
  const csv = new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
  const rest = ';true;;1700000000123;2;;text;false;;message;false;false;false;false\n';
  // Text and longitude starting with "=" get an apostrophe in front, while the latitude -1.5 stays
  // as it is.
  expect(csv).toBe(
    'id;chat_id;text;sender_name;latitude;longitude;files;hasFileAttached;hash;microTime;sender_id;replyTo;type;' +
      'ownMessage;verification;kind;deleted;deletedByManager;seenByOthers;isForwarded\n' +
      `1;5;"say ""hi""\nnow";Mara L;;;"7 - plan.png,8 - a;b.txt"${rest}2;5;'=1 ä ;Mara L;-1.5;'=2;7 - plan.png${rest}`,
  );
  expect(archive.csvSize).toBe(csv.length);
  // The plan hangs on both messages but is listed once, where it first appears.
  expect(archive.attachments.map(({ file }) => file)).toEqual([plan, list]);
});

it('keeps apart the files of a channel with device encryption, which have no id', () => {
  // Both files have id 0, so the message id, 11 or 12, takes its place in the name and keeps them
  // apart.
  const messages = [11, 12].map((id) => Object.assign(new Message(), { id, files: [file(0, 'photo.jpg')] }));
  const { records, attachments } = archiveOf(messages);
  const names = ['11 - photo.jpg', '12 - photo.jpg'];
  expect(attachments.map(({ name }) => name)).toEqual(names);
  expect(records).toMatchObject(names.map((files) => ({ files, hasFileAttached: true })));
});

// The comma directly before "4 - b" is replaced, since the files column joins names with commas
// and it would read as a second file; the comma before a space stays. The long name is shortened
// ahead of its extension.
it.each([
  ['../../.profile', '3 - .._.._.profile'],
  ['C:\\boot.ini', '3 - C__boot.ini'],
  ['a,4 - b, c.txt', '3 - a_4 - b, c.txt'],
  ['what?\u202Egpj.exe.', '3 - what_gpj.exe_'],
  [`${'ü'.repeat(250)}.pdf`, `3 - ${'ü'.repeat(113)}.pdf`],
])('makes one harmless file name of %s', (name, expected) => {
  expect(getMsgFileName({ id: 3, name })).toBe(expected);
});

// With a limit of 4, 2 + 2 reaches it and is split, while 2 + 1 + 0 stays together. An entry of 5
// is too large for any part and gets its own.
it.each([
  [
    [3, 2, 1, 0],
    [[3], [2, 1, 0]],
  ],
  [
    [5, 1],
    [[5], [1]],
  ],
  [
    [2, 2],
    [[2], [2]],
  ],
])('splits entries of %j into parts below the limit', (sizes, expected) => {
  const parts = splitZipFilesToMultipleZips(
    sizes.map((sizeInBytes) => ({ sizeInBytes })),
    4,
  );
  expect(parts.map((part) => part.map(({ sizeInBytes }) => sizeInBytes))).toEqual(expected);
});
