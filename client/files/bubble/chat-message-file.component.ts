import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { typeRefs } from '@core/models/files/file-types';
import { IconComponent } from '@kit/icon/icon.component';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { CircularProgressIndicatorComponent } from '@kit/spinner/circular-progress-indicator.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { AudioPlayerComponent } from './audio-player.component';
import { MessagePictureComponent } from './message-picture.component';

/** One attached file in a message bubble. It opens and saves nothing itself. */
@Component({
  selector: 'app-chat-message-file',
  imports: [
    AudioPlayerComponent,
    CircularProgressIndicatorComponent,
    ConvertSizePipe,
    IconComponent,
    MessagePictureComponent,
    TranslatePipe,
    TypeRefIconComponent,
  ],
  templateUrl: './chat-message-file.component.html',
  styleUrl: './chat-message-file.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.own-message]': 'ownMessage()', '[class.picture]': 'isPicture()' },
})
export class ChatMessageFileComponent {
  readonly file = input.required<CloudFile>();
  /** The chat whose key opens the file. */
  readonly chat = input<Chat | null>(null);
  readonly ownMessage = input(false);
  /** Loads a picture even while it is out of sight, as printing needs. */
  readonly eager = input(false);
  readonly onOpenPreview = output<CloudFile>();
  readonly onDownload = output<CloudFile>();

  protected readonly isPicture = computed(() => ['image', 'video'].includes(this.file().fileType));
  protected readonly name = computed(() => this.file().name);
  protected readonly typeRef = computed(() => typeRefs[this.file().ext]);
  protected readonly isStored = computed(() => !!this.file().downloadUrl);
  protected readonly uploadProgress = toSignal(
    toObservable(this.file).pipe(switchMap((file) => file.uploadProgress$)),
    { initialValue: null },
  );
}
