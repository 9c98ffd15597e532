/** A server, one cloud folder and any number of devices that sync it, all without a window. */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import {
  existsSync,
  promises as fs,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import type { FileRecord, FolderRecord } from '../../server/files/tables';
import { type RunningServer, startServer } from '../../server/start';
import { Client, seedTwo, silent } from '../../server/testing';
import type { SyncOptions } from '../../shell/sync-module/environment';
import { HIDDEN_FOLDER } from '../../shell/sync-module/filetree/local-folder';
import { ApiClient, type Fields } from '../../shell/sync-module/services/api-client';
import { connectThrough } from '../../shell/sync-module/services/transport';
import { SyncEngine } from '../../shell/sync-module/sync-engine';
import { SyncLogger } from '../../shell/sync-module/sync-logger';

SyncLogger.logToConsole = !!process.env['SYNC_LOG'];

/** A timer that no test waits for. */
const NEVER = 3_600_000;

export const md5Of = (content: string | Buffer): string => createHash('md5').update(content).digest('hex');

/** Each file's text by its path. A folder's path ends with "/" and has an empty text. */
export type Listing = Record<string, string>;

/**
 * Reads bytes as Latin-1, one character per byte, so that any content survives the comparison.
 * `below` is empty or ends with "/", and the hidden folder is recognised only directly under the
 * root. Links are neither file nor folder here and are left out.
 */
export function listFolder(root: string, { withHidden = false } = {}, below = ''): Listing {
  const listing: Listing = {};
  for (const entry of readdirSync(join(root, below), { withFileTypes: true })) {
    const path = below + entry.name;
    if (entry.isFile()) listing[path] = readFileSync(join(root, path), 'latin1');
    else if (entry.isDirectory() && (withHidden || path !== HIDDEN_FOLDER))
      Object.assign(listing, { [`${path}/`]: '' }, listFolder(root, { withHidden }, `${path}/`));
  }
  return listing;
}

/** The path as it is spelled on a disk that ignores letter case and chooses the Unicode form of new names. */
export function spelledPath(path: string): string {
  // Ends at an existing path or at the root of the disk; otherwise the parent is spelled first,
  // because the name is looked up in it.
  if (dirname(path) === path || existsSync(path)) return path;
  const [folder, name] = [spelledPath(dirname(path)), basename(path)];
  const fold = (one: string) => one.normalize().toLowerCase();
  // The slash makes the check true for folders only, so that readdirSync() is not called on a
  // file. If the disk has `Plan.txt`, then `plan.TXT` finds it; a name without a match is new and
  // gets the decomposed form.
  const known = existsSync(`${folder}/`) && readdirSync(folder).find((one) => fold(one) === fold(name));
  return join(folder, known || name.normalize('NFD'));
}

/** Such a disk, as a Mac may have it. */
export function foldingDisk(): typeof fs {
  // Renaming `a.txt` to `A.txt` spells both as the existing `a.txt`. The new spelling is then
  // used, or the rename would change nothing. Any other existing target keeps the spelling it has
  // on the disk.
  const rename = (from: string, to: string) => {
    const [source, target] = [spelledPath(from), spelledPath(to)];
    const newName = join(dirname(target), basename(to).normalize('NFD'));
    return fs.rename(source, source === target ? newName : target);
  };
  const link = (from: string, to: string) => fs.link(spelledPath(from), spelledPath(to));
  const others =
    (name: string) =>
    async (path: string, ...rest: unknown[]) =>
      (fs as any)[name](spelledPath(path), ...rest);
  // Any other name is taken for a function whose first argument is a path. Functions with a second
  // path need their own version, as `rename` and `link` have.
  return new Proxy(fs, { get: (_, name: string) => ({ rename, link })[name] ?? others(name) });
}

export const startSyncServer = (): Promise<RunningServer> =>
  startServer({
    log: silent,
    seed(state) {
      seedTwo(state);
      for (const company of state.companies.all())
        state.companies.update(company, { marketplace_modules: ['sync'] });
    },
  });

/**
 * Acts as the user in the page, with a session of its own, while its devices sync the same cloud
 * folder. A test opens it, adds devices, binds them, lets them settle, compares, and closes it.
 * The server is passed in and stays running after close().
 */
export class Stage {
  readonly devices: Device[] = [];
  readonly owner;
  /**
   * 0 until open() has created the folder; the constructor cannot wait for that, which is why it
   * is private.
   */
  folderId = 0;
  private readonly api: ApiClient;

  private constructor(
    readonly server: RunningServer,
    client: Client,
    readonly folder: string,
  ) {
    const session = { client_key: client.clientKey, device_id: client.deviceId };
    this.api = new ApiClient(connectThrough({ type: 'without' }), server.url, session, NEVER);
    this.owner = { type: 'personal', type_id: client.user.id };
  }

  static async open(server: RunningServer, parentFolder = tmpdir()): Promise<Stage> {
    const stage = new Stage(
      server,
      await Client.signIn(server, 'ada'),
      mkdtempSync(join(parentFolder, 'sync-')),
    );
    // The random name lets several stages share one server, although they sign in as the same
    // user.
    stage.folderId = await stage.createFolder(randomUUID(), 0);
    return stage;
  }

  /** Its folder is not bound yet. */
  async addDevice(options: Partial<SyncOptions> = {}): Promise<Device> {
    // The number is taken before the sign-in is awaited, so devices are added one after another:
    // two calls at once would get the same home.
    const home = join(this.folder, `.device ${this.devices.length}`);
    const device = new Device(this, home, await Client.signIn(this.server, 'ada'), options);
    this.devices.push(device);
    return device;
  }

  async close(): Promise<void> {
    // The engines stop first, since their databases and synced folders lie in the folder that is
    // removed next.
    await Promise.all(this.devices.map((device) => device.stop()));
    rmSync(this.folder, { recursive: true, force: true });
  }

  /** As somebody who uses the file storage in the page. */
  call(path: string, fields: Fields) {
    return this.api.call(path, fields);
  }

  async createFolder(name: string, parentId = this.folderId): Promise<number> {
    const fields = { folder_name: name, parent_id: parentId, ...this.owner };
    return Number((await this.call('/folder/create', fields)).folder.id);
  }

  async upload(name: string, text: string, folderId = this.folderId): Promise<number> {
    // Sent as one chunk, with sizes in bytes, not characters. The text is UTF-8 here but Latin-1
    // in a Listing: an uploaded "é" is two bytes and is expected as "Ã©".
    const bytes = Buffer.from(text);
    const fields = {
      ...{ resumableChunkNumber: 1, resumableTotalChunks: 1, resumableChunkSize: 5 * 1024 * 1024 },
      ...{ resumableCurrentChunkSize: bytes.length, resumableTotalSize: bytes.length },
      ...{ resumableType: 'text/plain', resumableIdentifier: randomUUID() },
      ...{ resumableFilename: name, resumableRelativePath: name, folder: folderId, encrypted: false },
      ...this.owner,
      ...this.api.session,
    };
    return (await this.api.postFile('/file/upload', fields, name, bytes, new AbortController().signal)).file
      .id;
  }

  /** The server's records below a folder, with their paths. */
  cloud(folderId = this.folderId, below = '') {
    // Reads the state of the server in this process, without a request, so no device's `calls`
    // grow.
    const { files, folders } = this.server.state;
    const found = {
      files: files
        .filter((file) => file.folder_id === folderId)
        .map((file): FileRecord & { path: string } => ({ ...file, path: below + file.name })),
      folders: [] as (FolderRecord & { path: string })[],
    };
    // The path handed down ends with "/", so a file `b.txt` in folder `a` gets `a/b.txt`, and the
    // folder itself `a/`.
    for (const folder of folders.filter(({ parent_id }) => parent_id === folderId)) {
      const path = `${below}${folder.name}/`;
      const inside = this.cloud(folder.id, path);
      found.files.push(...inside.files);
      found.folders.push({ ...folder, path }, ...inside.folders);
    }
    return found;
  }

  /**
   * A folder is found only with its final "/".
   */
  cloudId(path: string): number {
    const { files, folders } = this.cloud();
    return (
      [...files, ...folders].find((entry) => entry.path === path) ?? assert.fail(`No ${path} in the cloud`)
    ).id;
  }

  assertCloud(expected: Listing): void {
    // Compares sorted pairs of path and hash, so the order of records does not matter, but two
    // records with the same path show up as a difference. Folders get the hash of an empty text on
    // both sides.
    const { files, folders } = this.cloud();
    assert.deepEqual(
      [...files.map(({ path, md5 }) => [path, md5]), ...folders.map(({ path }) => [path, md5Of('')])].sort(),
      Object.entries(expected)
        .map(([path, text]) => [path, md5Of(Buffer.from(text, 'latin1'))])
        .sort(),
    );
  }
}

/** Its timers stand still unless the options set them: the test says when it compares. */
export class Device {
  readonly root: string;
  readonly databaseFile: string;
  /** What was moved to its trash, each by the place to which it would be restored. */
  readonly trash: Listing = {};
  /** The server paths that it has called. */
  readonly calls: string[] = [];
  /**
   * Unset until launch(), which puts a new engine in place and does not stop an earlier one: a
   * restart calls stop() first. The database file and folder remain, so the new engine finds what
   * the last one left.
   */
  engine!: SyncEngine;

  /**
   * `options` are read at launch and `client` when the session is signalled, so a test may replace
   * either in between.
   */
  constructor(
    private readonly stage: Stage,
    readonly home: string,
    public client: Client,
    public options: Partial<SyncOptions>,
  ) {
    this.root = join(home, 'synced');
    this.databaseFile = join(home, 'sync.db');
    mkdirSync(this.root, { recursive: true });
  }

  /** A new process, of which somebody is signed in. */
  start(): Promise<void> {
    this.launch();
    return this.signalSession();
  }

  /** A new process that has heard nothing of a session or a server yet. */
  launch(): void {
    // `connect` and `times` are taken out because they are wrapped or merged below. The remaining
    // options are spread last and override the defaults, even moveToTrash.
    const { connect = connectThrough, times, ...options } = this.options;
    this.engine = new SyncEngine({
      databaseFile: this.databaseFile,
      usePolling: true,
      times: { tick: NEVER, quiet: NEVER, settle: 0, watchdog: NEVER, request: NEVER, ...times },
      moveToTrash: async (file) => {
        const path = relative(this.root, file);
        // A folder is kept as the JSON of its listing, under its path with a final "/". It has to
        // be read before it is removed.
        if (statSync(file).isDirectory()) this.trash[`${path}/`] = JSON.stringify(listFolder(file));
        else this.trash[path] = readFileSync(file, 'latin1');
        rmSync(file, { recursive: true });
      },
      connect: (proxy) => {
        const transport = connect(proxy);
        return (post) => {
          // Noted before sending, so calls that fail are listed too.
          this.calls.push(post.url.pathname);
          return transport(post);
        };
      },
      ...options,
    });
  }

  signalSession(): Promise<void> {
    const { user, clientKey, deviceId } = this.client;
    const baseUrl = this.stage.server.url;
    return this.engine.onUploadReady({ userId: user.id, baseUrl, clientSecret: clientKey, deviceId });
  }

  async bind(): Promise<void> {
    await this.start();
    await this.engine.setSyncStatus({ folderId: this.stage.folderId, path: this.root, typeId: null });
  }

  async stop(): Promise<void> {
    await this.engine?.stop();
  }

  /** Compares until nothing is left to do. */
  async settle(): Promise<void> {
    // One pass can leave work for the next. The limit turns two sides that keep undoing each
    // other's changes into a failure instead of an endless loop.
    for (let round = 0; round < 20; round++) {
      await this.engine.syncNow();
      if (this.engine.isAtRest) return;
    }
    assert.fail('The sync does not come to rest.');
  }

  path(path: string): string {
    return join(this.root, path);
  }

  list(): Listing {
    return listFolder(this.root);
  }

  write(files: Listing): void {
    for (const [path, text] of Object.entries(files)) {
      // A path that ends with "/" makes a folder and its text is ignored. Files are written as
      // Latin-1, the counterpart of listFolder(), so list() returns the same text; characters
      // above U+00FF would not survive.
      mkdirSync(path.endsWith('/') ? this.path(path) : dirname(this.path(path)), { recursive: true });
      if (!path.endsWith('/')) writeFileSync(this.path(path), text, 'latin1');
    }
  }

  move(from: string, to: string): void {
    mkdirSync(dirname(this.path(to)), { recursive: true });
    renameSync(this.path(from), this.path(to));
  }

  /**
   * Deletes directly, as a user would outside the sync, so `trash` stays as it is. A missing path
   * throws.
   */
  remove(path: string): void {
    rmSync(this.path(path), { recursive: true });
  }
}
