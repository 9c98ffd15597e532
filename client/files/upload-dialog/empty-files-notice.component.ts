/*
 * Lists file names in a small modal whose close control and button both emit `closed`; it decides
 * nothing about the files itself.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** Names the files that were left out because they have no content. */
@Component({
  selector: 'app-empty-files-notice',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{
        'dashboard.chats.chat.chatInput.chatUpload.fileSize.title' | translate
      }}</app-modal-head>
      <app-modal-content>
        {{ 'dashboard.chats.chat.chatInput.chatUpload.fileSize.description' | translate }}
        <ul>
          @for (name of names(); track $index) {
            <li>
              <bdi>{{ name }}</bdi>
            </li>
          }
        </ul>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.chats.chat.chatInput.chatUpload.fileSize.button"
          buttonType="containedButton"
          (clicked)="closed.emit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    ul {
      margin-block: var(--space-2) 0;
      padding-inline-start: var(--space-5);
      list-style: disc;
      overflow-wrap: anywhere;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EmptyFilesNoticeComponent {
  /**
   * May hold the same name twice, as files from different folders can share one, so the template
   * tracks by index. The upload dialog opens the notice only with at least one name; an empty list
   * would leave the text without entries.
   */
  readonly names = input.required<readonly string[]>();
  /**
   * Only reports the wish to close: the notice does not remove itself.
   */
  readonly closed = output<void>();
}
