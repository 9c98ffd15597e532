import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FileTypeEnum, typeRefs } from '@core/models/files/file-types';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { DecryptPreviewPipe } from '../previews/decrypt-preview.pipe';
import { CloudItemActions } from '../storage/cloud-item-actions';
import { FileAndFolderService } from '../storage/file-and-folder.service';
import {
  formatTime,
  generateLinkPermission,
  hasReadablePreview,
  isFile,
  maySend,
} from '../storage/storage-items';
import { SharedInComponent } from './shared-in.component';

/** The details of the storage's active file or folder, and what the user may do with it. */
@Component({
  selector: 'app-cloud-right-info',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    AsyncPipe,
    ConvertSizePipe,
    DecryptPreviewPipe,
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    SharedInComponent,
    TranslatePipe,
    TypeRefIconComponent,
  ],
  templateUrl: './cloud-right-info.component.html',
  styleUrl: './cloud-right-info.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [CloudItemActions],
})
export class CloudRightInfoComponent {
  readonly onClose = output<void>();
  protected readonly actions = inject(CloudItemActions);
  protected readonly company = inject(Store).selectSignal(selectActiveCompany);
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  protected readonly formatTime = formatTime;
  protected readonly maySend = maySend;
  protected readonly mayLink = generateLinkPermission;
  protected readonly hasReadablePreview = hasReadablePreview;
  protected readonly selectedObj = toSignal(inject(FileAndFolderService).activeFile$, { requireSync: true });
  protected readonly file = computed(() => {
    const item = this.selectedObj();
    return item && isFile(item) ? item : null;
  });
  private readonly session = inject(TolvarinService);
  /** Where a synced folder lies on this computer. */
  protected readonly localPath = computed(() => {
    const item = this.selectedObj();
    if (!item || isFile(item)) return undefined;
    return item.syncPaths.find(({ deviceId }) => deviceId === this.session.deviceId)?.path;
  });
  protected readonly isViewable = computed(
    () => !!this.file()?.hasPreview || this.file()?.fileType === FileTypeEnum.PDF,
  );
  protected readonly typeInfo = computed(() => {
    const item = this.selectedObj();
    if (!item) return undefined;
    return typeRefs[isFile(item) ? item.ext : item.isSyncFolder ? 'sync-folder' : 'folder'];
  });
}
