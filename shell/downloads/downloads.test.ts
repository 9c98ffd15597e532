/*
 * Checks how downloads are named, marked, reported and opened. The naming helpers are called
 * directly; the other tests start a FakeDesktop, where the bridge plays the page and runtime.emit
 * plays a download by the browser. Saving a file returns nothing to wait for, so these tests wait
 * for the saved report or for the call that opens the file. After that they look at the real files
 * in the downloads folder and at the recorded calls.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import fs, { writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { it } from 'node:test';
import type { SavedFile } from '@base/shell-bridge';
import { fail, FakeDesktop } from '../testing/fake-desktop';
import { getUnusedFilename, sanitizeFilename } from './file-names';
import { mayOpen } from './openable-files';

// Slashes vanish but leading dots stay, so "../../.profile" keeps its five dots. Device names are
// refused with a space or an extension after them too, yet "console.log" merely begins like one.
// The limit is 255 bytes, not characters: "ä" takes two, so 127 fit, and a four-byte emoji after
// 253 letters is dropped whole.
it('makes any name that of a plain file', () => {
  for (const [name, expected] of [
    ['a<b>:c?.txt', 'abc.txt'],
    ['../../.profile', '.....profile'],
    ['notes\0\x85. . ', 'notes'],
    ...['...', 'com1.txt', 'NUL', 'con ', 'con .txt'].map((nothing) => [nothing, '']),
    ['console.log', 'console.log'],
    ['ä'.repeat(300), 'ä'.repeat(127)],
    [`${'a'.repeat(253)}😀`, 'a'.repeat(253)],
  ])
    assert.equal(sanitizeFilename(name), expected);
});

// The number goes before the last extension, and ".profile" counts as a name without one. A folder
// blocks a name just as a file does. The long name has exactly 255 bytes; " (1)" and ".pdf" take
// eight, which leaves 247 for the letters.
it('gives downloads that end together a name each', async (test) => {
  const { folder } = new FakeDesktop(test);
  mkdirSync(join(folder, 'taken'));
  const long = `${'a'.repeat(251)}.pdf`;
  for (const [name, ...expected] of [
    ['archive.tar.gz', 'archive.tar.gz', 'archive.tar (1).gz'],
    ['.profile', '.profile', '.profile (1)'],
    ['taken', 'taken (1)', 'taken (2)'],
    [long, long, `${'a'.repeat(247)} (1).pdf`],
  ]) {
    // The calls run at once, and creating the file exclusively decides who gets which name. That
    // order is open, so both sides are sorted.
    const paths = await Promise.all(expected.map(() => getUnusedFilename(join(folder, name))));
    assert.deepEqual(paths.map((path) => basename(path)).sort(), expected.sort());
  }
});

it('marks what comes from the network before it gets its name, so that macros stay off', async (test) => {
  for (const platform of ['win32', 'darwin'] as const) {
    const desktop = new FakeDesktop(test, platform);
    const downloads = desktop.folders.downloads;
    let resolve!: (file: string) => void;
    // Opening is the last step of a download, so by the time this resolves the file has been
    // marked and renamed.
    const opened = new Promise<string>((done) => (resolve = done));
    const { bridge, callsOf } = await desktop.start({
      runtime: {
        post: async () => ({ status: 200, body: Readable.from(['macro']) }),
        openFile: async (file) => resolve(file),
      },
    });
    bridge.saveFile('invoice.docx', 'https://example.org/file', true, 'key', 'device');
    assert.equal(await opened, join(downloads, 'invoice.docx'));
    if (platform === 'win32') {
      // Elsewhere than on Windows, the mark is a file of its own, and stays beside the draft's name.
      const mark = readdirSync(downloads).find((name) => name.endsWith('.part:Zone.Identifier'))!;
      assert.match(readFileSync(join(downloads, mark), 'utf8'), /ZoneId=3/);
    } else assert.match(callsOf('run')[0][1].join(' '), /com.apple.quarantine 0081;.*[.]part$/);
  }
});

it('tells the page where each file lies, or why it does not, and opens only those', async (test) => {
  const desktop = new FakeDesktop(test);
  const { runtime, bridge, callsOf } = await desktop.start();
  const saved: SavedFile[] = [];
  // The listener is added before the download is emitted, so its report cannot be missed. It
  // removes itself on the first report; otherwise later downloads would be recorded more than
  // once.
  const save = (name: string, write: (file: string) => Promise<void>) =>
    new Promise<void>((resolve) => {
      const stop = bridge.onFileSaved((file) => (saved.push(file), stop(), resolve()));
      runtime.emit('download', name, `blob:${name}`, write);
    });
  await save('notes.txt', (file) => writeFile(file, 'notes'));
  await save('run.sh', (file) => writeFile(file, 'rm'));
  // The word in the message is enough for the failure to count as a full disk.
  await save('keys.txt', async () => fail('ENOSPC: no space left on device'));
  // Expecting no full disk here also relies on the real disk: save asks for the free space too,
  // and less than 1 MiB would count as full.
  await save('cut.txt', async () => fail('interrupted'));
  assert.deepEqual(
    saved.map(({ address, name, id, isOpenable, isDiskFull }) => [
      address,
      name,
      !!id,
      !!isOpenable,
      !!isDiskFull,
    ]),
    [
      ['blob:notes.txt', 'notes.txt', true, true, false],
      ['blob:run.sh', 'run.sh', true, false, false],
      ['blob:keys.txt', 'keys.txt', false, false, true],
      ['blob:cut.txt', 'cut.txt', false, false, false],
    ],
  );
  // Neither a draft nor a reserved empty name remains of the two failures.
  assert.deepEqual(readdirSync(desktop.folders.downloads).sort(), ['notes.txt', 'run.sh']);

  const [notes, script] = saved;
  await bridge.openSavedFile(notes.id!);
  // This resolves although the script is not opened; the recorded calls below show the difference.
  // Showing it in its folder is allowed.
  await bridge.openSavedFile(script.id!);
  await bridge.showSavedFile(script.id!);
  const paths = [notes, script].map(({ name }) => [join(desktop.folders.downloads, name)]);
  assert.deepEqual([callsOf('openFile'), callsOf('showInFolder')], [[paths[0]], [paths[1]]]);
  rmSync(paths[0][0]);
  // The first id is known but its file is gone, so the access check fails. The second is a path,
  // and no path is a key in the map of saved files.
  for (const id of [notes.id!, '/etc/passwd']) await assert.rejects(bridge.openSavedFile(id));
});

it('saves a file on Windows that a virus scanner holds for a moment', async (test) => {
  const desktop = new FakeDesktop(test, 'win32');
  const { runtime, bridge } = await desktop.start();
  // Kept from before the mock, which would otherwise call itself.
  const { rename } = fs;
  // Two attempts fail with EBUSY and the third does the real rename, after waits of 50 and 100 ms.
  let attempts = 0;
  test.mock.method(fs, 'rename', async (from: string, to: string) =>
    ++attempts < 3
      ? Promise.reject(Object.assign(new Error('The file is in use.'), { code: 'EBUSY' }))
      : rename(from, to),
  );
  // The mock changes the default export's object. Modules that import rename by name see the
  // change only after this call, and so it is repeated once the mock is reset.
  syncBuiltinESMExports();
  test.after(() => (test.mock.reset(), syncBuiltinESMExports()));
  const saved = new Promise<SavedFile>((resolve) => bridge.onFileSaved(resolve));
  runtime.emit('download', 'notes.txt', 'blob:notes', (file) => writeFile(file, 'notes'));
  assert.ok((await saved).id);
  assert.equal(readFileSync(join(desktop.folders.downloads, 'notes.txt'), 'utf8'), 'notes');
});

// Only the last extension counts, in any case of letters: "photo.gif.bat" is a batch file. "pdf"
// and ".txt" have no extension at all.
it('opens documents and media, going by their names', () => {
  const openable = ['notes.txt', 'SLIDES.PPTX', 'plan.pdf', 'photo.JPEG', 'clip.mp4'];
  const others = ['run.sh', 'photo.gif.bat', 'archive.zip', 'pdf', '.txt', 'start.desktop'];
  assert.deepEqual([...openable, ...others].filter(mayOpen), openable);
});
