import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Names the files that were left out because they have no content. */
@Component({
  selector: 'app-empty-files-notice',
  imports: [
    ButtonComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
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
          [buttonType]="looks.ContainedButton"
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
  readonly names = input.required<readonly string[]>();
  readonly closed = output<void>();

  protected readonly looks = ButtonEnum;
}
