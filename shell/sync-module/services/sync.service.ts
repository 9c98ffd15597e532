import type { SyncEnvironment } from '../environment';
import type { FileUpload } from '../models/file-upload';
import { listOf } from '../models/records';
import { ApiClient } from './api-client';
import { FileService } from './file.service';
import { FolderService } from './folder.service';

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
  /** Whether the page reaches the server. */
  status = true;

  constructor(
    readonly session: SessionValues,
    environment: SyncEnvironment,
  ) {
    this.tolvarinAPI = new ApiClient(
      environment.connect({ ...environment.proxy() }),
      session.baseUrl,
      { client_key: session.clientSecret, device_id: session.deviceId },
      environment.times.request,
    );
    this.file = new FileService(this.tolvarinAPI);
    this.folder = new FolderService(this.tolvarinAPI);
  }

  /** The modules that the user may use. */
  async getUsersMe(signal?: AbortSignal): Promise<string[]> {
    return listOf((await this.tolvarinAPI.call('/users/me', {}, signal)).user.marketplace_modules);
  }

  internetAvailable(): boolean {
    return this.status;
  }
}
