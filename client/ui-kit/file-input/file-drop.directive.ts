import { DestroyRef, Directive, ElementRef, inject, input, output } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';

import { bringsFiles, readDroppedFiles } from './dropped-files';

const mostNamesShown = 5;

/**
 * Makes its element a target for dragged files and folders. With `<input id="input-field" type="file" hidden>` inside,
 * a click opens the file dialog; a button in the zone lets the keyboard do the same.
 */
@Directive({
  selector: '[appFileDrop]',
  host: {
    '(click)': 'openDialog($event)',
    '(change)': 'takeChosenFiles($event)',
    '(dragenter)': 'onEnter($event)',
    '(dragleave)': 'onLeave($event)',
    '(drop)': 'onDrop($event)',
  },
})
export class FileDropDirective {
  /** What the file dialog offers, such as ".csv". Dropped files are not filtered. */
  readonly acceptedFileExt = input<string | null>();
  readonly enterDropZone = output<void>();
  readonly leaveDropZone = output<void>();
  readonly dropFiles = output<File[]>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);

  /** Every child reports its own entering and leaving. */
  private dragCounter = 0;

  private get field(): HTMLInputElement | null {
    return this.element.querySelector('input#input-field');
  }

  protected openDialog(event: Event): void {
    const { field } = this;
    if (!field || event.target === field) return;
    field.accept = this.acceptedFileExt() ?? field.accept;
    field.click();
  }

  protected takeChosenFiles(event: Event): void {
    const { field } = this;
    if (!field?.files?.length || event.target !== field) return;
    const files = [...field.files];
    // Otherwise choosing the same file again would not count as a change.
    field.value = '';
    this.dropFiles.emit(files);
  }

  protected onEnter({ dataTransfer }: DragEvent): void {
    this.dragCounter++;
    if (bringsFiles(dataTransfer)) this.enterDropZone.emit();
  }

  protected onLeave({ relatedTarget }: DragEvent): void {
    // A child that is removed during the drag never reports its leaving, so the counter alone can get stuck.
    const isOutside = relatedTarget instanceof Node && !this.element.contains(relatedTarget);
    if (isOutside || --this.dragCounter <= 0) this.leave();
  }

  protected async onDrop({ dataTransfer }: DragEvent): Promise<void> {
    this.leave();
    if (!bringsFiles(dataTransfer)) return;
    const { files, unreadable } = await readDroppedFiles(dataTransfer);
    if (unreadable.length) this.reportUnreadable(unreadable);
    if (files.length && !this.lifetime.destroyed) this.dropFiles.emit(files);
  }

  private leave(): void {
    this.dragCounter = 0;
    this.leaveDropZone.emit();
  }

  private reportUnreadable(all: string[]): void {
    const names = all.slice(0, mostNamesShown).join(', ') + (all.length > mostNamesShown ? ', …' : '');
    this.messages
      .showToastWithHtml(DialogMessageKind.error, 'shared.components.fileDrop.unreadable', { names })
      .subscribe();
  }
}
