import { CdkTrapFocus } from '@angular/cdk/a11y';
import { createGlobalPositionStrategy, createOverlayRef } from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import { AsyncPipe } from '@angular/common';
import {
  type AfterViewInit,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  DOCUMENT,
  inject,
  Injector,
  output,
  type TemplateRef,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import type { CloudFile } from '@core/models/files/cloud-file';
import { desktopOpenableFileTypes, typeRefs } from '@core/models/files/file-types';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { rememberFocus } from '@kit/overlay/focus-return';
import { blockPageBehind } from '@kit/overlay/modal-layers';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { shortDatePattern } from '@kit/text/short-date';
import { TranslatePipe } from '@ngx-translate/core';
import { filter } from 'rxjs';
import { DownloadService } from '../download/download.service';
import { DecryptPreviewPipe } from '../previews/decrypt-preview.pipe';
import { FileContentComponent } from './file-content.component';
import { ComponentSourceEnum } from './file-neighbours.service';
import { identityOf } from './file-view-entries';
import { FileViewService } from './file-view.service';

/** A held arrow key must not start a download for every file that it passes. */
const STEP_PAUSE_MS = 300;

/** Shows one file over the whole window. `FileViewService` opens and closes it. */
@Component({
  selector: 'app-file-view',
  imports: [
    AsyncPipe,
    CdkTrapFocus,
    ConvertSizePipe,
    DecryptPreviewPipe,
    FileContentComponent,
    FormatDatePipe,
    IconButtonComponent,
    TranslatePipe,
    TypeRefIconComponent,
  ],
  templateUrl: './file-view.component.html',
  styleUrl: './file-view.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FileViewComponent implements AfterViewInit {
  readonly closed = output<void>();
  protected readonly viewer = inject(FileViewService);
  private readonly downloads = inject(DownloadService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly document = inject(DOCUMENT);
  private readonly injector = inject(Injector);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly lifetime = inject(DestroyRef);

  protected readonly typeRefs = typeRefs;
  protected readonly identityOf = identityOf;
  protected readonly isShellApp = inject(ShellBridgeService).isShellApp;
  protected readonly datePattern = `${shortDatePattern(inject(TolvarinService).userLanguage)} HH:mm`;
  protected readonly state = toSignal(this.viewer.state$.pipe(filter((state) => state !== null)), {
    requireSync: true,
  });
  protected readonly entry = computed(() => this.state().entries[this.state().index]);
  protected readonly title = computed(() => {
    const { source } = this.state();
    if (source.kind === ComponentSourceEnum.FileStorage) return this.entry().file.name;
    return source.kind === ComponentSourceEnum.Chat ? source.chat.name : source.broadcast.name;
  });
  /** The shown file and its two neighbours. */
  protected readonly paginationFiles = computed(() => {
    const { entries, index } = this.state();
    return [index - 1, index, index + 1]
      .filter((at) => entries[at])
      .map((at) => ({ at, file: entries[at].file }));
  });
  private readonly layer = viewChild.required<TemplateRef<void>>('layer');
  private readonly lastStepAt = new Map<number, number>();

  constructor() {
    injectBackLayer(
      () => true,
      () => this.closed.emit(),
    );
  }

  ngAfterViewInit(): void {
    const overlay = createOverlayRef(this.injector, {
      positionStrategy: createGlobalPositionStrategy(this.injector),
      usePopover: false,
    });
    overlay.keydownEvents().subscribe((event) => this.onKey(event));
    const returnFocus = rememberFocus(this.document);
    overlay.attach(new TemplatePortal(this.layer(), this.viewContainer));
    overlay.hostElement.removeAttribute('dir');
    const releasePage = blockPageBehind(overlay.hostElement);
    overlay.overlayElement.querySelector<HTMLElement>('[role="dialog"]')!.focus();
    this.lifetime.onDestroy(() => {
      releasePage();
      returnFocus(overlay.overlayElement);
      overlay.dispose();
    });
  }

  protected step(by: -1 | 1): void {
    const now = performance.now();
    if (now - (this.lastStepAt.get(by) ?? -Infinity) < STEP_PAUSE_MS) return;
    this.lastStepAt.set(by, now);
    this.viewer.select(this.state().index + by);
  }

  protected downloadFile(file: CloudFile): void {
    const { chat } = this.state().source;
    if (!file.encrypted || chat || file.keys.length) void this.downloads.saveFile(file, chat);
    else this.messages.showError(GlobalErrorKey.FileCryptoCouldNotDownloadEncryptFile);
  }

  protected openFile(file: CloudFile): void {
    const isOpenable = [file.ext, file.fileType].some((type) => desktopOpenableFileTypes.includes(type));
    if (isOpenable) this.downloads.saveAndOpenUnencryptedFile(file, true);
    else this.downloadFile(file);
  }

  private onKey(event: KeyboardEvent): void {
    const forward = this.document.documentElement.dir === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    // A player that has the focus seeks with the arrow keys.
    const isStep = /^Arrow(Left|Right)$/.test(event.key) && !(event.target instanceof HTMLMediaElement);
    if (event.key === 'Escape') this.closed.emit();
    else if (isStep && !event.altKey) this.step(event.key === forward ? 1 : -1);
    else return;
    event.preventDefault();
  }
}
