/**
 * One random trial. Two devices sync one cloud folder while people change all three sides, answers are refused,
 * stall or get lost, disk steps fail and processes are killed. Every request and disk step of the engines waits for
 * its turn here, so that anything can happen between any two of them, and the disks can be read at a standstill.
 */
import assert from 'node:assert/strict';
import {
  copyFileSync,
  existsSync,
  promises as fs,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Client } from '../../server/testing';
import type { SyncOptions } from '../../shell/sync-module/environment';
import { createCloudTree } from '../../shell/sync-module/filetree/sync-tree';
import type { FolderTree } from '../../shell/sync-module/models/records';
import { HIDDEN_FOLDER } from '../../shell/sync-module/filetree/local-folder';
import { type Fields, Refusal } from '../../shell/sync-module/services/api-client';
import { connectThrough, type Post } from '../../shell/sync-module/services/transport';
import {
  type Device,
  foldingDisk,
  listFolder,
  type Listing,
  md5Of,
  spelledPath,
  Stage,
  startSyncServer,
} from './stage';

const MEMORY = '/dev/shm';
const ROUNDS = 12;
/** Few, so that entries often get the same name. "a" can be a file or a folder. */
const FILE_NAMES = ['x.txt', 'y.txt', 'z', 'a'];
const FOLDER_NAMES = ['a', 'b', 'c'];
/** For a disk that ignores letter case and Unicode form, which every second trial has. */
const MORE_NAMES = ['X.txt', 'A', '\u00e9', 'e\u0301', '\u00c9'];
/** Some more often than others. */
const ACTIONS =
  'create create edit edit edit folder delete move move move rename rename copy swap out tidy'.split(' ');
/** After these a version may be gone. */
const DESTRUCTIVE = /^(rename|unlink|rm|rmdir|writeFile|trash)$|delete|upload/;

/** One life of a device's process. */
interface Life {
  isKilled: boolean;
  /** The sync is being ended for good. */
  ending?: Promise<void>;
  /** Folders that it has found empty when it last looked. */
  emptyFolders: Set<number>;
  /** What it has found on its disk since the last comparison. */
  seen: Map<string, string>;
}

/**
 * A disk reuses inode numbers as it pleases, so only a trial in memory takes the same course each time.
 * Fails with the history of the trial.
 */
export async function runTrial(seed: number, place: 'in memory' | 'on disk'): Promise<void> {
  const server = await startSyncServer();
  const stage = await Stage.open(server, place === 'in memory' && existsSync(MEMORY) ? MEMORY : undefined);
  const trial = new Trial(stage, seed);
  try {
    await trial.run();
  } catch (error) {
    throw new Error(`Seed ${seed} ${place}: ${(error as Error).message}\n${trial.history.join('\n')}`, {
      cause: error,
    });
  } finally {
    await stage.close();
    await server.close();
  }
}

class Trial {
  readonly history: string[] = [];
  /** By MD5, the texts that nobody has replaced or deleted. */
  private readonly versions = new Map<string, string>();
  private versionCount = 0;
  private readonly lives = new Map<Device, Life>();
  private readonly transport = connectThrough({ type: 'without' });
  private turn: Promise<unknown> = Promise.resolve();
  /** Scales every chance of a disturbance. */
  private trouble = 0;
  private failure?: unknown;
  /** A cloud folder beside the synced one. */
  private outside?: number;
  /** Only one side changes at a time, and nothing disturbs the engines. */
  private isCalm = false;
  private readonly isFolding: boolean;
  /** The second halves of what people do in two steps. */
  private readonly unfinished: (() => unknown)[] = [];
  private readonly fileNames: string[];
  private readonly folderNames: string[];

  constructor(
    private readonly stage: Stage,
    private state: number,
  ) {
    this.isFolding = state % 2 === 0;
    const more = this.isFolding ? MORE_NAMES : [];
    this.fileNames = [...FILE_NAMES, ...more];
    this.folderNames = [...FOLDER_NAMES, ...more];
  }

  async run(): Promise<void> {
    const { stage } = this;
    const { devices } = stage;
    for (let count = this.pick([2, 2, 2, 3]); count > 0; count--) await stage.addDevice();
    for (let count = 0; count < 12; count++) await this.act();
    for (const device of devices) {
      device.options = this.optionsOfNewLife(device);
      await device.bind();
      await device.engine.syncNow();
    }

    this.isCalm = this.chance(0.25);
    for (let round = 0; round < ROUNDS; round++) {
      if (this.isCalm) await this.followOnePerson();
      else await this.disturb();
      if (this.failure) throw this.failure;
    }

    await this.finish();
    await this.comeToRest();
    await this.assertEqualSides();
  }

  private async disturb(): Promise<void> {
    const { devices } = this.stage;
    for (let count = this.below(6); count > 0; count--) await this.inTurn(() => this.act());
    this.trouble = this.pick([0, 0.3, 1, 1, 2]);
    await Promise.all(devices.filter(() => this.chance(0.8)).map((device) => device.engine.syncNow()));
    const hasEnded = (device: Device) => {
      const life = this.lives.get(device)!;
      return life.isKilled || !!life.ending;
    };
    // One may end while another starts.
    for (let ended; (ended = devices.find(hasEnded));) await this.restart(ended);
    this.trouble = 0;
  }

  /** One person changes one side. The others must become like it, and it must stay as they left it. */
  private async followOnePerson(): Promise<void> {
    await this.finish();
    await this.comeToRest();
    const side = this.below(this.stage.devices.length + 1);
    for (let count = this.below(6); count > 0; count--) await this.inTurn(() => this.act(side));
    await this.finish();
    const device = this.stage.devices[side];
    const before = device?.list() ?? {};
    await this.comeToRest();
    await this.assertEqualSides();
    // Where entries of the cloud share a name, they have numbers in their names here. These may still change, and a file
    // may come to lie here twice or as a conflict copy, so that only the contents are compared.
    const haveRivals = Object.keys(before).some((path) => / \(\d+/.test(path));
    const bare = (listing: Listing) =>
      haveRivals
        ? [...new Set(Object.values(listing))].sort()
        : Object.entries(listing)
            .map((entry) => entry.join(': ').replace(/ \(\d+(-\d)?\)/g, ''))
            .map((entry) => (this.isFolding ? entry.normalize().toLowerCase() : entry))
            .sort();
    if (device)
      assert.deepEqual(
        bare(device.list()),
        bare(before),
        'The only side that was changed has changed again.',
      );
  }

  private async finish(): Promise<void> {
    for (const half of this.unfinished.splice(0)) await this.inTurn(async () => half());
  }

  private async comeToRest(): Promise<void> {
    const { stage } = this;
    const { devices } = stage;
    this.history.push('at rest');
    for (let pass = 0, before = ''; ; pass++) {
      assert.ok(pass < 10, 'The devices keep changing each other.');
      for (const device of devices) await device.settle();
      const now = JSON.stringify([
        stage.cloud().files.map(({ id, path }) => [id, path]),
        devices.map((one) => one.list()),
      ]);
      if (now === before) break;
      before = now;
    }
    if (this.failure) throw this.failure;
  }

  private async assertEqualSides(): Promise<void> {
    const { files, folders } = this.stage.cloud();
    // Of cloud entries with one name, a folder or else one of the files has it locally; the others get their id added.
    const expectedOn = (device: Device) =>
      Object.fromEntries([
        ...folders.map(({ path }) => [path, md5Of('')]),
        ...files.map(({ id, path, md5 }) => {
          const isOutranked =
            folders.some((one) => one.path === `${path}/`) ||
            files.some(
              (one) => one.path === path && one.id !== id && baseOf(device).pathOf('file', one.id) === path,
            );
          let name = path;
          for (let count = 1; isOutranked && files.some((one) => one.path === name); count++)
            name = path.replace(/(\.txt)?$/, ` (${id}${count > 1 ? `-${count}` : ''})$1`);
          return [name, md5];
        }),
      ]);
    for (const device of this.stage.devices) {
      const isFolding = this.folds(device);
      const found = Object.entries(device.list()).map(([path, text]) => [
        isFolding ? path.normalize() : path,
        md5Of(text),
      ]);
      assert.deepEqual(
        Object.fromEntries(found),
        isFolding ? await this.expectedOnFoldingDisk(device) : expectedOn(device),
      );
      assert.equal(
        readdirSync(device.path(HIDDEN_FOLDER)).length,
        1,
        'Something is left in the hidden folder.',
      );
    }
    const found = this.cloudVersions();
    for (const [md5, text] of this.versions) assert.ok(found.includes(md5), `"${text}" is lost.`);
  }

  /** Also outside the synced folder: an upload may follow a folder that somebody has just moved there. */
  private cloudVersions(): string[] {
    const { stage, outside } = this;
    return [...stage.cloud().files, ...(outside ? stage.cloud(outside).files : [])].map(({ md5 }) => md5);
  }

  /** With the names that the engine itself chooses. */
  private async expectedOnFoldingDisk(device: Device): Promise<Record<string, string>> {
    const { state } = this.stage.server;
    const treeOf = (id: number, name: string): FolderTree => ({
      ...{ id, name },
      folders: state.folders.filter((one) => one.parent_id === id).map((one) => treeOf(one.id, one.name)),
      files: state.files
        .filter((one) => one.folder_id === id)
        .map((one) => ({ id: one.id, name: one.name, md5: one.md5, encrypted: false })),
    });
    const nothing = () => undefined;
    const names = {
      pathOf: (kind: 'file' | 'folder', id: number) => baseOf(device).pathOf(kind, id),
      ...{ spellingOf: nothing, md5At: nothing, newcomers: new Set<number>() },
    };
    const { files, directories } = await createCloudTree(
      treeOf(this.stage.folderId, ''),
      'darwin',
      names,
      new Set(),
      nothing,
    );
    return Object.fromEntries([
      ...[...directories.keys()].map((path) => [path.normalize(), md5Of('')]),
      ...[...files.values()].map(({ path, md5 }) => [path.normalize(), md5]),
    ]);
  }

  private folds(device: Device): boolean {
    return this.isFolding && device === this.stage.devices[1];
  }

  private assertNothingLost(step: string): void {
    const found = new Set(this.cloudVersions());
    if ([...this.versions.keys()].every((md5) => found.has(md5))) return;
    for (const { root } of this.stage.devices)
      for (const text of Object.values(listFolder(root, { withHidden: true }))) found.add(md5Of(text));
    for (const [md5, text] of this.versions)
      if (!found.has(md5)) this.failure ??= new Error(`"${text}" is lost by ${step}.`);
  }

  // What the engines meet

  private async restart(device: Device): Promise<void> {
    const { ending } = this.lives.get(device)!;
    await ending;
    await device.stop();
    // The first start may be killed, too. The second one puts every file in its place, without a server.
    for (const trouble of [this.trouble * 3, 0]) {
      this.trouble = trouble;
      device.options = this.optionsOfNewLife(device);
      this.lives.get(device)!.ending = Promise.resolve();
      device.launch();
      await device.stop();
    }
    const left = existsSync(device.path(HIDDEN_FOLDER)) ? readdirSync(device.path(HIDDEN_FOLDER)) : [];
    assert.ok(left.length <= 1, `A start has left ${left.join()} in the hidden folder.`);
    device.options = this.optionsOfNewLife(device);
    // Whoever does not stay signed in comes back as a new device.
    if (this.chance(0.3)) device.client = await Client.signIn(this.stage.server, 'ada');
    await (ending ? device.bind() : device.start());
  }

  private optionsOfNewLife(device: Device): Partial<SyncOptions> {
    const life: Life = { isKilled: false, emptyFolders: new Set(), seen: new Map() };
    this.lives.set(device, life);
    const spelling = (path: unknown) => (this.folds(device) ? spelledPath(String(path)) : String(path));
    const diskStep = <T>(name: string, work: () => Promise<T>, about?: unknown) =>
      this.step(device, life, name, String(about).replace(device.root, ''), () => {
        if (this.chance(0.004 * this.trouble))
          throw Object.assign(new Error('The disk is busy.'), { code: 'EBUSY' });
        return work();
      });
    const disk = this.folds(device) ? foldingDisk() : fs;
    const gated = <T extends object>(target: T): T =>
      new Proxy(target, {
        get:
          (_, name: string) =>
          (...args: unknown[]) => {
            const look = (file: unknown) => life.seen.set(spelling(file), contentAt(spelling(file)));
            const work = async () => {
              if (/^(open|readdir)$/.test(name)) look(args[0]);
              const result = await (target as any)[name](...args);
              if (name === 'link') look(args[1]);
              return result;
            };
            // A killed process closes its files too.
            if (name === 'close') return this.inTurn(work);
            const result = diskStep(name, work, args[0]);
            return name === 'open' ? result.then((handle) => gatedHandle(handle as fs.FileHandle)) : result;
          },
      });
    const gatedHandle = (handle: fs.FileHandle) => {
      const { read, stat, writeFile, close } = gated(handle);
      return { read, stat, writeFile, close, datasync: async () => undefined, sync: async () => undefined };
    };
    return {
      fs: gated(disk),
      platform: this.folds(device) ? 'darwin' : 'linux',
      times: { slice: Infinity },
      detectType: async () => undefined,
      // Always the same, so that a seed always takes the same course, and the names of conflict copies can collide.
      now: () => new Date(2024, 2, 5),
      moveToTrash: (file) => diskStep('trash', () => moveToTrash(life, spelling(file)), file),
      connect: () => (post) =>
        this.step(device, life, post.url.pathname, fieldsOf(post), () => this.answer(life, post)),
    };
  }

  /** A killed process does nothing more, and does not learn how its last step ended. */
  private step<T>(
    device: Device,
    life: Life,
    name: string,
    about: string,
    work: () => Promise<T>,
  ): Promise<T> {
    const who = `device ${this.stage.devices.indexOf(device)}`;
    const weight = this.trouble * (/^(lstat|open|read|stat|readdir)$/.test(name) ? 0.15 : 1);
    const mayBeKilled = () => {
      if (!life.isKilled && this.chance(0.006 * weight)) {
        life.isKilled = true;
        this.history.push(`${who} is killed`);
        void device.stop();
      }
      if (life.isKilled) throw new Error('The process was killed.');
    };
    return this.inTurn(async () => {
      mayBeKilled();
      while (this.chance(0.05 * weight)) await this.act();
      if (!life.ending && this.chance(0.0015 * weight)) {
        const isLogout = this.chance(0.5);
        this.history.push(`${who} ${isLogout ? 'is logged out' : 'is unbound'}`);
        if (isLogout) device.engine.onLogout();
        life.ending = isLogout ? device.stop() : device.engine.removeSync(this.stage.folderId);
      }
      if (/^(rename|link|trash|mkdir|rmdir)$|delete|upload|move|rename|create|download|recursive/.test(name))
        this.history.push(`  ${who}: ${name} ${about}`);
      let result: T;
      try {
        result = await work();
      } finally {
        if (DESTRUCTIVE.test(name)) this.assertNothingLost(`${name} of ${who}`);
      }
      if (name !== 'open') mayBeKilled();
      return result;
    });
  }

  private async answer(life: Life, post: Post): Promise<AsyncIterable<Buffer>> {
    const path = post.url.pathname;
    const folderId = Number(new URLSearchParams(fieldsOf(post)).get('folder_id'));
    const isTree = path === '/folder/get_recursive';
    if (isTree && folderId === this.stage.folderId) life.seen.clear();
    const isEmpty = () => Object.values(this.stage.cloud(folderId)).every((entries) => !entries.length);
    const fault =
      this.chance(0.08 * this.trouble) && this.pick(['refused', 'forbidden', 'gone', 'lost', 'stalled']);
    if (fault) this.history.push(`    ${path} is ${fault}`);
    // The server deletes a folder also if something has arrived there since the engine found it empty. That would lose
    // a file, and the engine cannot prevent it, so the trial lets the request fail.
    if (fault === 'gone' || (path === '/folder/delete' && life.emptyFolders.has(folderId) && !isEmpty()))
      throw new Error('The server is gone.');
    if (fault === 'refused' || fault === 'forbidden') {
      const status = {
        value: 'FAILED',
        short_message: fault === 'refused' ? 'operation_failed' : 'no_permission',
      };
      const payload = { content: { id: folderId, files: [], folder: [], folders: [] } };
      return Readable.from([Buffer.from(JSON.stringify({ status, payload }))]);
    }

    const body = await buffer(await this.transport({ ...post, signal: new AbortController().signal }));
    if (isTree) life.emptyFolders[isEmpty() ? 'add' : 'delete'](folderId);
    if (fault === 'lost') throw new Error('The connection broke.');
    return (async function* () {
      yield fault ? body.subarray(0, body.length / 2) : body;
      if (fault) throw new Error('The rest did not come in time.');
    })();
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.turn.then(work);
    this.turn = result.then(
      () => nextTurn(),
      () => nextTurn(),
    );
    return result;
  }

  // What people do

  private async act(side = this.below(this.stage.devices.length + 1)): Promise<void> {
    if (this.unfinished.length && this.chance(0.5)) return void (await this.unfinished.shift()!());
    const action = this.pick(ACTIONS);
    if (side < this.stage.devices.length) return this.actOnDisk(side, action);
    await this.actInCloud(action).catch((error: unknown) => {
      if (!(error instanceof Refusal)) this.failure ??= error;
    });
  }

  private actOnDisk(side: number, action: string): void {
    const device = this.stage.devices[side];
    const listing = device.list();
    const paths = Object.keys(listing).sort();
    const folder = this.pick(['', ...paths.filter((path) => path.endsWith('/'))]);
    const isFolder = (path: string) => `${path}/` in listing;
    const end = (path: string) => this.versions.delete(md5Of(listing[path] ?? ''));
    const tell = (text: string) => this.history.push(`user ${side}: ${action} ${text}`);
    const spell = (path: string) =>
      this.folds(device) ? spelledPath(device.path(path)).slice(device.root.length + 1) : path;

    if (action === 'create' || action === 'edit') {
      const files = paths.filter((path) => !path.endsWith('/'));
      const path =
        action === 'edit' && files.length ? this.pick(files) : spell(folder + this.pick(this.fileNames));
      if (isFolder(path)) return;
      end(path);
      const text = this.newVersion();
      tell(`${path} = ${text}`);
      // Some programs write in place, others replace the file.
      const written = this.chance(0.5) ? device.path(path) : `${device.home}/saving`;
      writeFileSync(written, text);
      renameSync(written, device.path(path));
    } else if (action === 'folder') {
      const path = spell(folder + this.pick(this.folderNames));
      if (isFolder(path) || path in listing) return;
      tell(path);
      mkdirSync(device.path(path));
    } else if (action === 'tidy') {
      if (this.isCalm) return;
      const hidden = device.path(HIDDEN_FOLDER);
      if (!existsSync(hidden) || readdirSync(hidden).some((name) => name.includes('.aside'))) return;
      tell('the hidden folder');
      rmSync(hidden, { recursive: true });
    } else if (paths.length) {
      const path = this.pick(paths);
      const endAll = () =>
        paths.filter((one) => one === path || (path.endsWith('/') && one.startsWith(path))).forEach(end);
      if (action === 'delete') {
        endAll();
        tell(path);
        return rmSync(device.path(path), { recursive: true });
      }
      if (action === 'out') {
        const place = join(device.home, `outside ${++this.versionCount}`);
        endAll();
        tell(path);
        renameSync(device.path(path), place);
        this.unfinished.push(() => {
          // A file may have taken the place of the folder, or of the one that it was in.
          const isTaken = existsSync(device.path(spell(path)).replace(/\/$/, ''));
          if (isTaken || !existsSync(`${dirname(device.path(path))}/`)) return;
          tell(`${path} and back`);
          renameSync(place, device.path(path));
        });
        return;
      }
      if (action === 'swap') {
        const other = this.pick(paths);
        if (other.startsWith(path) || path.startsWith(other) || path.endsWith('/') !== other.endsWith('/'))
          return;
        tell(`${path} and ${other}`);
        const place = join(device.home, 'swapped');
        renameSync(device.path(path), place);
        renameSync(device.path(other), device.path(path));
        return renameSync(place, device.path(other));
      }
      if (action === 'copy') {
        const to = spell(folder + this.pick(this.fileNames));
        if (path.endsWith('/') || isFolder(to) || to === path) return;
        if (listing[to] !== listing[path]) end(to);
        tell(`${path} to ${to}`);
        return copyFileSync(device.path(path), device.path(to));
      }
      const [, parent, name, slash] = /^(.*\/|)([^/]+)(\/?)$/.exec(path)!;
      const newName =
        action === 'move' && this.chance(0.7) ? name : this.pick(slash ? this.folderNames : this.fileNames);
      const wanted = (action === 'move' ? folder : parent) + newName;
      // The entry itself may get another spelling.
      const to = spell(wanted) === parent + name ? wanted : spell(wanted);
      if (isFolder(to) || to === path || (slash && (to in listing || to.startsWith(path)))) return;
      end(to);
      tell(`${path} to ${to}`);
      renameSync(device.path(path), device.path(to));
    }
  }

  private async actInCloud(action: string): Promise<void> {
    const { stage } = this;
    const { files, folders } = stage.cloud();
    const folder = this.pick([{ id: stage.folderId, path: '' }, ...folders]);
    const tell = (text: string) => this.history.push(`cloud: ${action} ${text}`);

    if (action === 'create' || action === 'edit') {
      const old = action === 'edit' && files.length ? this.pick(files) : undefined;
      const [name, text] = [old?.name ?? this.pick(this.fileNames), this.newVersion()];
      tell(`${old?.path ?? folder.path + name} = ${text}`);
      await stage.upload(name, text, old?.folder_id ?? folder.id);
      if (!old) return;
      this.versions.delete(old.md5);
      const remove = async () => {
        tell(`${old.path}: the old version (${old.id}) goes`);
        await stage.call('/file/delete', { file_id: old.id }).catch(() => undefined);
      };
      if (this.chance(0.5)) await remove();
      else this.unfinished.push(remove);
    } else if (action === 'folder') {
      const name = this.pick(this.folderNames);
      tell(folder.path + name);
      await stage.createFolder(name, folder.id);
    } else if (files.length + folders.length && /^(delete|move|rename|out)$/.test(action)) {
      const entry = this.pick([...files, ...folders]);
      const kind = 'md5' in entry ? 'file' : 'folder';
      const name = this.pick(kind === 'file' ? this.fileNames : this.folderNames);
      const fields: Fields =
        action === 'move' ? { parent_id: folder.id } : action === 'rename' ? { name } : {};
      if (/delete|out/.test(action))
        for (const { md5 } of 'md5' in entry ? [entry] : stage.cloud(entry.id).files)
          this.versions.delete(md5);
      tell(
        `${entry.path} (${entry.id}) ${action === 'move' ? `to /${folder.path}` : JSON.stringify(fields)}`,
      );
      if (action === 'out') {
        const move = (parentId: number) =>
          stage.call(`/${kind}/move`, { [`${kind}_id`]: entry.id, parent_id: parentId });
        await move((this.outside ??= await stage.createFolder('outside', 0)));
        this.unfinished.push(async () => {
          tell(`${entry.path} and back`);
          await move(folder.id).catch(() => undefined);
        });
        return;
      }
      await stage.call(`/${kind}/${action}`, { [`${kind}_id`]: entry.id, ...fields });
    }
  }

  private newVersion(): string {
    const text = `version ${++this.versionCount}`;
    this.versions.set(md5Of(text), text);
    return text;
  }

  // Chance, from the seed alone

  private random(): number {
    this.state = (this.state + 0x9e3779b9) | 0;
    let bits = Math.imul(this.state ^ (this.state >>> 16), 0x21f0aaad);
    bits = Math.imul(bits ^ (bits >>> 15), 0x735a2d97);
    return ((bits ^ (bits >>> 15)) >>> 0) / 2 ** 32;
  }

  private chance = (probability: number): boolean => probability > 0 && this.random() < probability;
  private below = (limit: number): number => Math.floor(this.random() * limit);
  private pick = <T>(choices: readonly T[]): T => choices[this.below(choices.length)];
}

const baseOf = (device: Device) => device.engine.activeSyncs[0].base;

/**
 * The system's trash takes a file also if somebody has changed it since the engine looked. The engine cannot prevent that,
 * so the trial lets it fail then.
 */
async function moveToTrash(life: Life, file: string): Promise<void> {
  const inside = statSync(file).isDirectory() ? Object.keys(listFolder(file)) : [];
  for (const path of ['', ...inside].map((below) => join(file, below).replace(/\/$/, '')))
    if ((life.seen.get(path) ?? contentAt(path)) !== contentAt(path)) throw new Error('The trash is busy.');
  await fs.rm(file, { recursive: true });
}

/** A file's text, or the names in a folder. */
function contentAt(path: string): string {
  try {
    return statSync(path).isDirectory() ? readdirSync(path).sort().join('/') : readFileSync(path, 'latin1');
  } catch {
    return '';
  }
}

/** A form without its session, or the name of an uploaded file. */
function fieldsOf({ body }: Post): string {
  const text = body.join('');
  return /filename="(.*)"/.exec(text)?.[1] ?? text.replace(/&?client_key=.*/, '');
}
