/*
 * Measures how the shell keeps a large folder in step with the cloud. The disk and the server are
 * first given identical files, and an untimed start links the two and completes a comparison. A
 * second start, with the stall probe loaded, is timed until its own comparison is done. Then a
 * large file is sent up, and a copy made on the server brings it down again. Progress is read from
 * the sync log, the server's state and the disk.
 */
import { createHash, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ShellBridge } from '../../../client/base/shell-bridge';
import { demoAccounts } from '../../../server/demo/demo';
import { spaceOf } from '../../../server/files/tables';
import type { State } from '../../../server/kernel/state';
import { startServer } from '../../../server/start';
import { Client, silent } from '../../../server/testing';
import { until, VirtualDesktop } from '../../desktop/virtual-desktop';
import type { Figure } from '../figures';
import { signInAs } from '../stage';

/**
 * Exists only in the shell's page, where the evaluated function below runs.
 */
declare const ShellBridge: ShellBridge;

/**
 * 100 folders of 100 files make the 10,000 that the names of the figures mention.
 */
const FOLDERS = 100;
const FILES_PER_FOLDER = 100;
const MEBIBYTE = 1024 ** 2;

/** Loaded into the shell's process: notes when its thread was held, and for how long. Waiting for a free processor does not count. */
const stallProbe = (file: string) => `
  const fs = require('node:fs');
  const ownTime = () => performance.now() - fs.readFileSync('/proc/thread-self/schedstat', 'utf8').split(' ')[1] / 1e6;
  let [since, last] = [Date.now(), ownTime()];
  setInterval(() => {
    const held = ownTime() - last;
    if (held > 20) fs.appendFileSync(${JSON.stringify(file)}, since + ' ' + held + '\\n');
    [since, last] = [Date.now(), ownTime()];
  }, 5).unref();`;

/** The built shell with a synced folder of 10,000 files: a restart, then 1 GiB up and down. It has a server of its own. */
export async function measureFileSync(): Promise<Figure[]> {
  const server = await startServer({ log: silent });
  const desktop = await VirtualDesktop.start(server.url);
  try {
    const { state } = server;
    const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
    const [root, probe, stalls] = ['Site', 'probe.cjs', 'stalls'].map((name) => join(desktop.home, name));
    const folderId = fillBothSides(state, lene.user.id, root);
    // Splitting yields one piece more than there are matches. The text has to match the log letter
    // by letter.
    const comparisons = () => desktop.syncLog.split('Comparision done').length - 1;
    // Grows by one with each download, and with each new file that takes the next id: a highest id
    // of 10,050 with 3 downloads gives 10,053, and one upload makes it 10,054.
    const transfers = () =>
      state.files.all().reduce((sum, file) => sum + file.times_downloaded, state.files.highestId);

    const keyring = await desktop.startKeyring();
    const first = await desktop.startShell(keyring);
    await signInAs(first.page, 'lene');
    await until('the sync', async () => desktop.syncLog.includes('ready to sync'));
    // Comes before the dialog is opened below, as the dialog's result becomes the path of the
    // synced folder.
    desktop.pickFolder(root);
    await first.page.evaluate(
      async (folder) => ShellBridge.setSyncFolder({ ...folder, path: await ShellBridge.openSysDialog('') }),
      { folderId, typeId: lene.user.id },
    );
    await until('the first comparison', async () => comparisons() > 0);
    await first.quit();

    writeFileSync(probe, stallProbe(stalls));
    // Creates the file, so that reading it later works even if the probe never notes anything.
    writeFileSync(stalls, '');
    // The log and the counters run on across restarts, so their state before this one is what
    // later values are compared with.
    const [compared, transferred, start] = [comparisons(), transfers(), Date.now()];
    await desktop.startShell({ ...keyring, NODE_OPTIONS: `--require ${probe}` });
    await until('the comparison', async () => comparisons() > compared);
    const atRest = Date.now();

    // Written beside the synced folder and then renamed into it, so that the sync meets the whole
    // file at once and not one that is still growing.
    await writeGibibyte(join(desktop.home, 'large'));
    await rename(join(desktop.home, 'large'), join(root, 'large.bin'));
    const large = await until('the upload', async () => state.files.find(({ name }) => name === 'large.bin'));
    // Counted only now: whatever the comparison had queued went before this upload.
    const needless = transfers() - transferred - 1;
    const inner = state.folders.find(({ parent_id }) => parent_id === folderId)!;
    // The copy lies in a folder that exists on both sides, but the file itself is missing on the
    // disk, which makes the shell fetch it.
    await lene.call('/file/copy', {
      file_id: large.id,
      folder_id: inner.id,
      type: 'personal',
      type_id: lene.user.id,
    });
    await until('the download', async () => existsSync(join(root, inner.name, 'large.bin')));

    const held = readFileSync(stalls, 'utf8')
      .split('\n')
      .map((line) => line.split(' ').map(Number));
    // The empty last line of the file becomes a single 0 without a length; the comparison with
    // atRest removes it, as it would turn the maximum into NaN. A stall that began before the
    // shell was at rest is left out too.
    const longest = Math.max(0, ...held.filter(([at]) => at >= atRest).map(([, length]) => length));
    return [
      { name: 'sync of 10,000 files, restart to rest', unit: 'ms', value: atRest - start },
      { name: 'sync of 10,000 files, transfers at a restart', unit: '', value: needless },
      { name: 'longest task of the shell, 1 GiB synced up and down', unit: 'ms', value: longest },
    ];
  } finally {
    await desktop.close();
    await server.close();
  }
}

/** Puts the same small files on the disk and into a new cloud folder, whose id it yields. */
function fillBothSides(state: State, userId: number, root: string): number {
  // The sample lends its remaining fields to the new files; its id and preview must not be carried
  // over.
  const {
    id: _id,
    preview: _preview,
    ...sample
  } = state.files.find(({ ext, encrypted }) => ext === 'txt' && !encrypted)!;
  const space = spaceOf('personal', userId);
  const addFolder = (name: string, parent_id: number) =>
    state.folders.add({ name, space, parent_id, creator: userId, created: 0 }).id;
  for (const company of state.companies.all()) state.companies.update(company, { quota: 100 * MEBIBYTE });
  const rootId = addFolder('Site', 0);
  for (let folder = 0; folder < FOLDERS; folder++) {
    const folder_id = addFolder(`Week ${folder}`, rootId);
    mkdirSync(join(root, `Week ${folder}`), { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      // The content is random for each file, and the same buffer goes to the disk and to the
      // server, so both sides agree and a restart should find nothing to transfer.
      const [name, content] = [`Report ${file}.txt`, randomBytes(2000)];
      const md5 = createHash('md5').update(content).digest('hex');
      const { id } = state.files.add({
        ...sample,
        name,
        space,
        folder_id,
        owner_id: userId,
        md5,
        size_byte: content.length,
      });
      writeFileSync(join(root, `Week ${folder}`, name), content);
      // The same temporary path serves every file, so the content has to be adopted under its id
      // before the next round writes there.
      writeFileSync(state.partialUploadPath('seed'), content);
      state.contents.adopt(id, state.partialUploadPath('seed'));
    }
  }
  return rootId;
}

/**
 * The array holds one random mebibyte 1,024 times by reference, so 1,073,741,824 bytes are written
 * while only one mebibyte is held for them.
 */
const writeGibibyte = (path: string): Promise<void> =>
  writeFile(path, Array<Buffer>(1024).fill(randomBytes(MEBIBYTE)));
