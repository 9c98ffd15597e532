import type { SyncEnvironment } from '../environment';
import type { FileUpload } from '../models/file-upload';
import { listOf } from '../models/records';
import { ApiClient } from './api-client';
import { FileService } from './file.service';
import { FolderService } from './folder.service';
import type { Transport } from './transport';

export interface SessionValues {
  userId: number;
  baseUrl: string;
  /** The client key. */
  clientSecret: string;
  deviceId: string;
}

/** What all syncs of one session share. */
export class SyncService {
  readonly tolvarinAPI: ApiClient;
  readonly file: FileService;
  readonly folder: FolderService;
  /** By the file's absolute path, in the order of their start. A failed one stays until it is tried again. */
  readonly currentFileUploads = new Map<string, FileUpload>();
  private isOnline = true;
  /** Since when no request was answered. Infinite once that was told. */
  private silentSince?: number;

  constructor(
    readonly session: SessionValues,
    private readonly environment: SyncEnvironment,
    private readonly onSilence: () => void,
  ) {
    this.tolvarinAPI = new ApiClient(
      this.listeningTo(environment.connect({ ...environment.proxy() })),
      session.baseUrl,
      { client_key: session.clientSecret, device_id: session.deviceId },
      environment.times.request,
    );
    this.file = new FileService(this.tolvarinAPI);
    this.folder = new FolderService(this.tolvarinAPI);
  }

  /** Whether the page reaches the server. */
  set status(isOnline: boolean) {
    this.isOnline = isOnline;
    this.silentSince = undefined;
  }

  /** The modules that the user may use. */
  async getUsersMe(signal?: AbortSignal): Promise<string[]> {
    return listOf((await this.tolvarinAPI.call('/users/me', {}, signal)).user.marketplace_modules);
  }

  internetAvailable(): boolean {
    return this.isOnline;
  }

  /** The proxy or a certificate may stop these requests, but not those of the page. */
  private listeningTo(transport: Transport): Transport {
    return async (post) => {
      try {
        const answer = await transport(post);
        this.silentSince = undefined;
        return answer;
      } catch (error) {
        this.silentSince ??= performance.now();
        const time = performance.now() - this.silentSince;
        if (this.isOnline && time > this.environment.times.silence) {
          this.silentSince = Infinity;
          this.onSilence();
        }
        throw error;
      }
    };
  }
}
