/*
 * Shows the subscription addresses of one calendar in read-only boxes, each with a copy button,
 * and offers a PDF guide for download. The parent fetches the addresses and passes them in,
 * together with whether that failed; a retry is only reported back to it. Until a calendar arrives
 * the boxes are there but empty, and their buttons are disabled.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { saveAsFile } from '@base/save-file';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { CalendarEventType } from '@core/models/calendar/calendar-event';
import { ButtonComponent } from '@kit/button/button.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';

/**
 * Prefix for the keys built in the class. The template cannot reach module constants and spells
 * the same prefix out, so a change has to be made in both.
 */
const TEXTS = 'dashboard.calendar.eventFilter';

/** The addresses of one calendar, as the server lists them. */
export interface AvailableCalendar {
  type: CalendarEventType;
  /**
   * May come as a number or as a string, so convert it before comparing it with a numeric id.
   */
  id: number | string;
  url: string;
  url_generic: string;
  url_apple: string;
}

/** Subscription addresses to copy, and the guide on what to do with them. */
@Component({
  selector: 'app-calendar-addresses',
  imports: [ButtonComponent, LoadFailedComponent, TranslatePipe],
  template: `
    <h2>{{ 'dashboard.calendar.eventFilter.calDavPopup.title' | translate }}</h2>
    @for (field of fields(); track field.label) {
      @if (isSync()) {
        <small aria-hidden="true">{{ field.label | translate }}</small>
      }
      <div>
        <input
          #text
          readonly
          dir="ltr"
          [attr.aria-label]="field.label | translate"
          [value]="field.address ?? ''"
          (focus)="text.select()"
        />
        <app-button
          text="dashboard.calendar.eventFilter.calDavPopupCopyButton.text"
          [buttonType]="isSync() ? 'containedButton' : 'textButton'"
          [buttonSmall]="true"
          [disabled]="!field.address"
          (clicked)="copyToClipBoard(text.value)"
        />
      </div>
    }
    @if (hasFailed()) {
      <app-load-failed (retry)="retry.emit()" />
    }
    <p>
      {{ 'dashboard.calendar.eventFilter.calDavPopup.desc' | translate }}
      <button type="button" class="link cal-doc-link" (click)="getCalHelp()">
        {{ 'dashboard.calendar.eventFilter.calDavPopup.desc.here' | translate }}
      </button>
    </p>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      width: 380px;
      max-width: 100%;
      padding: var(--space-4);
    }
    h2 {
      font: var(--type-heading);
    }
    small,
    p {
      color: var(--text-soft);
      font: var(--type-note);
    }
    div {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    input {
      flex: 1;
      width: 0;
      height: 40px;
      padding-inline: var(--space-3);
      border: 1px solid var(--line-control);
      border-radius: var(--radius-m);
      background: none;
      text-overflow: ellipsis;
    }
    .link {
      font: inherit;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CalendarAddressesComponent {
  readonly calendar = input<AvailableCalendar>();
  /** Shows the two addresses for whole devices in place of the plain one. */
  readonly isSync = input(false);
  readonly hasFailed = input(false);
  readonly retry = output<void>();
  private readonly messages = inject(GlobalDialogMessageService);
  /**
   * Called with the text of the box beside the button. The key given here is that of the success
   * message.
   */
  protected readonly copyToClipBoard = injectCopy(`${TEXTS}.calDavPopupCopyButton.success`);
  private readonly translate = inject(TranslateService);

  /**
   * Yields one row for a single calendar and two in sync mode. The optional chaining keeps the
   * rows in place without a calendar, with an undefined address that the template turns into an
   * empty box. The labels must differ from each other, as the template tracks the rows by them.
   */
  protected readonly fields = computed(() => {
    const calendar = this.calendar();
    if (!this.isSync()) return [{ label: `${TEXTS}.calDavPopup.title`, address: calendar?.url }];
    return [
      { label: `${TEXTS}.calDavPopup.apple`, address: calendar?.url_apple },
      { label: `${TEXTS}.calDavPopup.primary`, address: calendar?.url_generic },
    ];
  });

  protected async getCalHelp(): Promise<void> {
    // Both file names come from the translations, so each language can point to its own guide and
    // save it under its own name.
    const name = (kind: 'source' | 'saveAs') =>
      this.translate.instant(`${TEXTS}.calDavPopup.guide.fileName.${kind}`) as string;
    try {
      const response = await fetch(`./assets/pdf/${name('source')}.pdf`);
      // fetch rejects on network failures but not on a status such as 404. Throwing here brings
      // both to the same toast and keeps an error page from being saved as a PDF.
      if (!response.ok) throw new Error(`The guide was answered with ${response.status}`);
      saveAsFile(
        new Blob([await response.arrayBuffer()], { type: 'application/pdf' }),
        `${name('saveAs')}.pdf`,
      );
    } catch {
      this.messages.showToastWithHtml(DialogMessageKind.error, 'shared.components.loadFailed').subscribe();
    }
  }
}
