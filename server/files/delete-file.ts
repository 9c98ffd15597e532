import type { Call } from '../kernel/path';
import { tellFile } from './events';
import type { FileRecord } from './tables';

export function deleteFile(call: Pick<Call, 'state' | 'push'>, file: Readonly<FileRecord>): void {
  const { state } = call;
  for (const { id } of state.fileKeysByFile.get(file.id)) state.fileKeys.delete(id);
  state.contents.delete(file.id);
  state.files.delete(file.id);
  tellFile(call, file, 'delete');
}
