import { Pipe, type PipeTransform } from '@angular/core';
import { FosTypeName } from '@core/models/files/cloud-item';

/** The last extension with its dot, as it is written; empty for a folder and for a name without one. */
export const extensionOf = (name: string, type: FosTypeName): string =>
  type === FosTypeName.Folder ? '' : (/\.[^/.]+$/.exec(name)?.[0] ?? '');

@Pipe({ name: 'removeExtension' })
export class RemoveExtensionPipe implements PipeTransform {
  transform(name: string, type: FosTypeName): string {
    return name.slice(0, name.length - extensionOf(name, type).length);
  }
}
