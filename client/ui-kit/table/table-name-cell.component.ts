/*
 * Works out what the name column shows for one row. Signals derive the file or folder from the
 * row, and from that the type icon or folder icon, so a new row updates them all. An effect
 * follows the file and asks the optional preview provider for a picture, which arrives later in
 * `preview`. The template reads these results.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
} from '@angular/core';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { FosTypeName } from '@core/models/files/cloud-item';
import { typeRefs } from '@core/models/files/file-types';
import { isNarrow } from '@core/services/current-window-width';
import { TranslatePipe } from '@ngx-translate/core';

import { ProfileImageComponent } from '../avatar/profile-image.component';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { TypeRefIconComponent } from '../media/type-ref-icon.component';
import { FilePreviews } from './file-previews';
import { type TableNameColumn, TableNameColumnImageTypes, type TableRow } from './table-model';

/** A row's picture, name and description. */
@Component({
  selector: 'app-table-name-cell',
  imports: [IconComponent, ProfileImageComponent, TranslatePipe, TypeRefIconComponent],
  templateUrl: './table-name-cell.component.html',
  styleUrl: './table-name-cell.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TableNameCellComponent {
  readonly row = input.required<TableRow>();
  readonly column = input.required<TableNameColumn>();
  /** Gives the name as a tooltip, too. */
  readonly showTitle = input(false);
  /**
   * Null where no provider is registered; the effect then leaves `preview` at null.
   */
  private readonly previews = inject(FilePreviews, { optional: true });

  protected readonly isNarrow = isNarrow;
  /** Undefined while it is being decrypted, null if there is none. */
  protected readonly preview = signal<string | null | undefined>(null);

  /**
   * Undefined for rows whose image is of another type, even if their `data` has an `item`.
   */
  private readonly item = computed<CloudFile | CloudFolder | undefined>(() => {
    const { predifinedData, data } = this.row();
    return predifinedData.image?.type === TableNameColumnImageTypes.FileStorageImg ? data.item : undefined;
  });
  private readonly file = computed(() => {
    const item = this.item();
    return item?.typeName === FosTypeName.File ? item : undefined;
  });
  /**
   * The extension is looked up in lower case, so "PDF" and "pdf" find the same entry.
   */
  protected readonly typeRef = computed(() => typeRefs[this.file()?.ext.toLowerCase() ?? '']);
  protected readonly folderIcon = computed(() => {
    // An item that is changed in place arrives in a new row.
    this.row();
    // For a new row around the same object this signal's value is unchanged and would not cause a
    // new run by itself.
    const item = this.item();
    if (item?.typeName !== FosTypeName.Folder) return undefined;
    return item.isSyncFolder ? IconBaseEnum.SyncFolder : IconBaseEnum.CloudFolder;
  });

  constructor() {
    effect((onCleanup) => {
      const file = this.file();
      // An encrypted file needs at least one key besides its stored preview; an unencrypted one
      // needs only the preview.
      const isReadable = !!file?.base64preview && (!file.encrypted || file.keys.length > 0);
      if (!isReadable || !this.previews) return this.preview.set(null);
      // Must come before the subscription: an address delivered synchronously would otherwise be
      // overwritten.
      this.preview.set(undefined);
      // Signals read inside the provider must not become dependencies of this effect, or their
      // changes would start the decryption again.
      const decryption = untracked(() =>
        this.previews!.decryptPreview(file).subscribe((address) => this.preview.set(address)),
      );
      // Runs when the file changes or the cell is destroyed, so a late address cannot land on
      // another file's row.
      onCleanup(() => decryption.unsubscribe());
    });
  }

  protected shorten(text: string | undefined, length: number): string {
    // The dots come on top of `length`: with 5, "abcdefg" becomes "abcde...", while "abcde" stays
    // whole.
    return text && text.length > length ? `${text.slice(0, length)}...` : (text ?? '');
  }
}
