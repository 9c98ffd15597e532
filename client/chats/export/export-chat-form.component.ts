/*
 * Lets the user print the messages of a time range or save the whole chat, and reads them before
 * anything is exported. Two resources do the reading through ChatExportService, and the form
 * follows the one that fits the chosen type. A press of the button only records a wish; an effect
 * fulfils it once the reading is done, no date picker is open and no notice about the limit
 * stands. Printing then passes on just the chat and the two dates, while an archive is saved from
 * what was already read.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  resource,
  signal,
  untracked,
  viewChildren,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { selectPermissions } from '@core/store/permissions';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { PrintService } from '@kit/print/print.service';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { Store } from '@ngrx/store';
import dayjs from 'dayjs';
import { ChatExportService, MESSAGE_LIMIT } from './chat-export.service';
import { TranscriptComponent } from './transcript.component';

export enum ChatExportType {
  PDF = 'pdf',
  ZIP = 'zip',
}

/**
 * ChatExportService hands back an ApiError as a value, so a finished resource may hold one. Here
 * it becomes undefined, the same as when nothing has been read.
 */
const unlessFailed = <T>(result: T | ApiError | undefined): T | undefined =>
  result instanceof ApiError ? undefined : result;

/** Prints the messages of a time range, or saves a whole channel as an archive. */
@Component({
  selector: 'app-export-chat-form',
  imports: [
    CheckboxComponent,
    ConvertSizePipe,
    DateTimePickerComponent,
    DIALOG_PARTS,
    LoadFailedComponent,
    SelectBoxComponent,
    SpinnerComponent,
    TranscriptComponent,
  ],
  templateUrl: './export-chat-form.component.html',
  styleUrl: './export-chat-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportChatFormComponent {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly exports = inject(ChatExportService);
  private readonly print = inject(PrintService);

  /** The dialog steps aside meanwhile: it would cover the print page and block its Cancel button. */
  protected readonly isPrinting = toSignal(this.print.isPrinting$, { requireSync: true });
  /** Not this moment, whose hour would stay when an earlier day is chosen. */
  protected readonly lastEnd = dayjs().endOf('day').toDate();
  protected readonly typeOptions = Object.entries(ChatExportType).map(([text, value]) => ({ text, value }));
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  protected readonly offersZip = computed(
    () => this.chat().membership.mayManage && !!this.permissions()?.channelExport,
  );
  protected readonly exportType = signal(ChatExportType.PDF);
  protected readonly isZip = computed(() => this.exportType() === ChatExportType.ZIP);
  protected readonly startDate = signal(dayjs().startOf('day').toDate());
  protected readonly endDate = signal(this.lastEnd);
  protected readonly includeFiles = signal(true);

  private readonly preview = resource({
    // A change to any of the three aborts the read under way and starts another. The type is not
    // among them, so the range is read while ZIP is chosen too.
    params: () => ({ chat: this.chat(), start: this.startDate(), end: this.endDate() }),
    loader: ({ params: { chat, start, end }, abortSignal }) =>
      this.exports.readRange(chat, start, end, abortSignal),
  });
  private readonly wholeChat = resource({
    // Undefined keeps the resource idle, so the whole chat is not read before ZIP is chosen. Going
    // back to PDF also empties its value, by which export() tells the two types apart.
    params: () => (this.isZip() ? this.chat() : undefined),
    loader: ({ params, abortSignal }) => this.exports.readArchive(params, abortSignal),
  });
  /** The one that the chosen type needs. */
  protected readonly reading = computed(() => (this.isZip() ? this.wholeChat : this.preview));
  protected readonly hasFailed = computed(() => this.reading().value() instanceof ApiError);
  protected readonly messages = computed(() => unlessFailed(this.preview.value()) ?? []);
  protected readonly archive = computed(() => unlessFailed(this.wholeChat.value()));
  private readonly datePickers = viewChildren(DateTimePickerComponent);
  /** What there is to export is not known yet, as right after a date was typed. */
  protected readonly isPending = computed(
    () => this.reading().isLoading() || this.datePickers().some((picker) => picker.isOpen()),
  );
  protected readonly canExport = computed(() =>
    this.isZip() ? !!this.archive()?.records.length : this.messages().length > 0,
  );
  protected readonly showErrorModal = linkedSignal({
    source: this.messages,
    // The service stops asking at this number, so a list of 400 may lack the older part of the
    // range, while 399 raises no notice. Each new list decides afresh, whatever was set before.
    computation: ({ length }) => length >= MESSAGE_LIMIT,
  });
  protected readonly totalArchiveSize = computed(() => {
    const { attachments = [], csvSize = 0 } = this.archive() ?? {};
    return this.includeFiles()
      ? attachments.reduce((sum, { file }) => sum + file.sizeByte, csvSize)
      : csvSize;
  });

  /** The button was pressed. Another choice takes it back. */
  protected readonly isWanted = linkedSignal({
    // A new array never equals the last one, so a change to any of these resets the wish.
    // Including the files or not needs no new reading and leaves it standing.
    source: () => [this.exportType(), this.startDate(), this.endDate()],
    computation: () => false,
  });

  constructor() {
    effect(() => {
      const hasNotice = this.showErrorModal() && !this.isZip();
      if (!this.isWanted() || this.isPending() || hasNotice) return;
      untracked(() => {
        // Reset before the export, so that one press gives one export. With nothing to export, the
        // press simply lapses.
        this.isWanted.set(false);
        // Not while the screens are drawn: what is behind the dialog has to be hidden before it, or gets the focus.
        if (this.canExport()) queueMicrotask(() => this.export());
      });
    });
  }

  private export(): void {
    const archive = this.archive();
    // No archive means that PDF is chosen. This path does not emit closed; only saving an archive
    // does.
    if (!archive) return void this.print.printChatExport(this.chat(), this.startDate(), this.endDate());
    this.exports.saveArchive(this.chat(), archive, this.includeFiles());
    this.closed.emit();
  }
}
