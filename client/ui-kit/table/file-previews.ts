import type { CloudFile } from '@core/models/files/cloud-file';
import type { Observable } from 'rxjs';

/** Turns a file's stored preview into a picture. Without a provider, tables show type icons only. */
export abstract class FilePreviews {
  /** The picture's address, or null if it cannot be decrypted. The table stays subscribed while it shows it. */
  abstract decryptPreview(file: CloudFile): Observable<string | null>;
}
