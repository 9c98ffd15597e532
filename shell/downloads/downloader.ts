/*
 * Saves files to the downloads folder and tells the page how each attempt ended. Files arrive in
 * two ways: the runtime's download event brings its own writer, while a notice from the page leads
 * to a form being posted and the response being streamed to disk. Both go through the same steps:
 * write a draft, mark it, reserve a free name, rename the draft onto it. A saved file gets a
 * random id in a map that lives as long as this object, and the page's later requests to open or
 * show it carry that id instead of a path.
 */
import { randomUUID } from 'node:crypto';
import { createWriteStream, mkdirSync } from 'node:fs';
import { access, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { IPCCalls } from '@base/ipc-calls';
import type { SavedFile } from '@base/shell-bridge';
import { flag, text, webAddress } from '../bridge/checks';
import { type Host, messageOf } from '../host';
import type { Logger } from '../services/logger';
import type { TolvarinWindow } from '../window/tolvarin-window';
import { getUnusedFilename, sanitizeFilename } from './file-names';
import { isFull } from './free-space';
import { markAsDownloaded } from './mark-as-downloaded';
import { mayOpen } from './openable-files';
import { whenFree } from './when-free';

const FALLBACK_NAME = 'file downloaded by tolvarin (unknown type)';

/** Puts files into the user's downloads folder: those that it fetches for the page, and those that the page saves. */
export class Downloader {
  /** The files of this run, which alone the page may have opened. */
  private readonly saved = new Map<string, string>();

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly main: TolvarinWindow,
  ) {
    const { runtime, messages } = host;
    runtime.on('download', (name, address, saveTo) => void this.save(name, address, saveTo));
    // An unknown id or a vanished file makes find throw, which rejects the page's request before
    // anything is opened.
    messages.request(IPCCalls.RMOpenSavedFile, [text], async (id) => this.open(await this.find(id)));
    messages.request(IPCCalls.RMShowSavedFile, [text], async (id) =>
      runtime.showInFolder(await this.find(id)),
    );
    messages.notice(
      IPCCalls.RMAddDownloadItem,
      [text, webAddress, flag, text, text],
      async (name, address, opens, client_key, device_id) => {
        // The response is awaited before the write stream is created, so a refused request leaves
        // no draft. pipeline rejects when either side breaks, which takes save to its catch block.
        const file = await this.save(name, address, async (draft) =>
          pipeline(await this.doRawRequest(address, { device_id, client_key }), createWriteStream(draft)),
        );
        if (file && opens) await this.open(file);
      },
    );
  }

  /** A file gets its name only once it is whole. Yields its path, or nothing after a failure; the page learns either. */
  private async save(
    name: string,
    address: string,
    write: (draft: string) => Promise<void>,
  ): Promise<string | undefined> {
    // The address lets the page tell which download a result belongs to. Without a window the
    // report is dropped, but the file stays saved.
    const report = (result: Omit<SavedFile, 'address'>) =>
      this.main.window?.send(IPCCalls.MRFileSaved, { address, ...result });
    const safeName = sanitizeFilename(name);
    if (!safeName)
      this.logger.write(
        `[ERROR] Downloader: filename is empty after sanitization. Original filename : "${name}"`,
      );
    const { runtime, system } = this.host;
    const folder = runtime.folders.downloads;
    // The draft lies in the target folder because a rename cannot cross file systems. The random
    // part keeps simultaneous downloads apart.
    const draft = join(folder, `.${randomUUID()}.part`);
    // Declared outside the try block, so that the catch block can remove a name that was already
    // reserved.
    let file: string | undefined;
    try {
      mkdirSync(folder, { recursive: true });
      await write(draft);
      // Some disks cannot hold the mark.
      await whenFree(system.platform, () => markAsDownloaded(system, draft)).catch((error: unknown) =>
        this.logger.write(`[ERROR] Downloader: the file could not be marked, err : ${messageOf(error)}`),
      );
      // This creates an empty file under the final name, which the rename below replaces.
      // Assigning "file" at once lets a failed rename clean that empty file up.
      const free = (file = await getUnusedFilename(join(folder, safeName || FALLBACK_NAME)));
      await whenFree(system.platform, () => rename(draft, free));
      const id = randomUUID();
      // Stored before the report goes out, as the page may ask for the id as soon as it hears of
      // it.
      this.saved.set(id, file);
      report({ name: basename(file), id, isOpenable: mayOpen(file) });
      return file;
    } catch (error) {
      // Object() makes even a thrown null or undefined fit for destructuring.
      const { path, code } = Object(error) as NodeJS.ErrnoException;
      // Some errors name the reason only in their text, so code and message are searched together.
      // A missing code reads "undefined" and matches nothing.
      const isDiskFull = /\b(ENOSPC|EDQUOT)\b/.test(`${code} ${messageOf(error)}`) || isFull(folder);
      // "file" is still undefined if the failure came before a name was reserved. A removal that
      // fails is ignored, so that the report below still goes out.
      for (const left of [draft, file])
        if (left) await whenFree(system.platform, () => rm(left, { force: true })).catch(() => undefined);
      report({ name, isDiskFull });
      this.logger.write(
        path || isDiskFull
          ? `[ERROR] Downloader: failed to write to file, err : ${messageOf(error)}`
          : `[ERROR] An error occured while dowloading file ${messageOf(error)}`,
      );
      return undefined;
    }
  }

  /** Fails when the user has moved or deleted it since. */
  private async find(id: string): Promise<string> {
    const file = this.saved.get(id);
    if (!file) throw new Error('No such file was saved.');
    await access(file);
    return file;
  }

  /**
   * Response does the multipart encoding. The content type carries the boundary used in the bytes,
   * so both have to come from the same Response.
   */
  private async doRawRequest(address: string, fields: Record<string, string>): Promise<Readable> {
    const form = new FormData();
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    const encoded = new Response(form);
    const type = encoded.headers.get('Content-Type')!;
    const { status, body } = await this.host.runtime.post(
      address,
      type,
      Buffer.from(await encoded.arrayBuffer()),
    );
    if (status === 200) return body;
    // Nobody will read this body, so it is ended here instead of being left open.
    body.destroy();
    throw new Error(`Server response code : ${status}`);
  }

  private async open(file: string): Promise<void> {
    // The name alone decides. For a refused file the content type is looked up just for the log,
    // and the call still resolves.
    if (mayOpen(file)) return this.host.runtime.openFile(file);
    const { fileTypeFromFile } = await import('file-type');
    const type = JSON.stringify(await fileTypeFromFile(file));
    this.logger.write(`[INFO] Won't open file ${file}, type ${type} is not in the allowed list.`);
  }
}
