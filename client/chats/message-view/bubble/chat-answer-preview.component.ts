import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconComponent } from '@kit/icon/icon.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { StaticMapboxComponent } from '@widgets/maps/static-mapbox.component';
import {
  injectStickerAvailable,
  StickerComponent,
  unsupportedNotice,
} from '../../stickers/sticker.component';
import { ChatMessageTextDirective } from '../text/chat-message-text.directive';
import { filesOf, lineOf, noticeOf, placeOf, wordsOf } from './message-content';
import { QuoteThumbnailComponent } from './quote-thumbnail.component';
import { QuotedMessagesService } from './quoted-messages.service';

/** The small quote of a message that is being answered: in a bubble, and above the composer. */
@Component({
  selector: 'app-chat-answer-preview',
  imports: [
    ChatMessageTextDirective,
    DisplayTextPipe,
    IconComponent,
    QuoteThumbnailComponent,
    StaticMapboxComponent,
    StickerComponent,
    TranslatePipe,
  ],
  template: `
    @let line = typeLine();
    @if (file(); as attached) {
      <app-quote-thumbnail [file]="attached" [chat]="shown().chat" />
    } @else if (place(); as center) {
      <app-static-mapbox [center]="center" [zoom]="14" [width]="100" [height]="100" />
    } @else if (stickerAvailable()) {
      <app-sticker [sticker]="shown().text" />
    } @else if (line && !notice()) {
      <app-icon class="media" [icon]="line.icon" />
    }
    <div class="what">
      <span class="visually-hidden">{{ 'dashboard.chats.chat.chatAnswer.to' | translate }}</span>
      <b class="cut">
        @if (isOwn()) {
          {{ 'dashboard.chats.chat.chatAnswer.you' | translate }}
        } @else {
          <bdi>{{ shown().sender.firstName }} {{ shown().sender.lastName }}</bdi>
        }
      </b>
      @if (notice(); as reason) {
        <i class="text">{{ reason | translate }}</i>
      } @else if (words()) {
        <div class="text" dir="auto" [appChatMessageText]="words()" [metaInfo]="shown().metaInfo"></div>
      } @else if (shown().type === 'livelocation') {
        <div class="text">{{ 'dashboard.chats.chat.chatAnswer.livelocation' | translate }}</div>
      } @else if (file(); as attached) {
        <div class="text" dir="auto">{{ attached.name | displayText }}</div>
      } @else if (line) {
        <div class="text" dir="auto">{{ line.textKey | translate }}</div>
      }
    </div>
    @if (closeButton()) {
      <app-icon
        class="close"
        icon="close"
        [hasButtonBehaviour]="true"
        [ariaLable]="'label.close' | translate"
        (click)="close.emit()"
      />
    }
  `,
  styleUrl: './chat-answer-preview.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.own]': 'isOwn()',
    '[class.in-own-bubble]': 'isOwnBubble()',
    '[class.in-composer]': 'isInput()',
  },
})
export class ChatAnswerPreviewComponent {
  readonly answerOnMessage = input.required<Message>();
  readonly closeButton = input(false);
  /** Above the composer. */
  readonly isInput = input(false);
  readonly isOwnBubble = input(false);
  readonly close = output<void>();
  private readonly quotes = inject(QuotedMessagesService);
  private readonly session = inject(TolvarinService);

  /** The message as it is now: it may have been edited or deleted since it was picked. */
  protected readonly shown = computed(() => {
    const message = this.answerOnMessage();
    return (message.hash && this.quotes.select(message.hash)()) || message;
  });
  protected readonly isOwn = computed(() => this.shown().sender.id === this.session.userInfo?.id);
  protected readonly stickerAvailable = injectStickerAvailable(this.shown);
  protected readonly notice = computed(() =>
    this.stickerAvailable() === false ? unsupportedNotice : noticeOf(this.shown()),
  );
  protected readonly words = computed(() => wordsOf(this.shown()));
  protected readonly file = computed(() => filesOf(this.shown()).at(0));
  protected readonly place = computed(() =>
    this.shown().type === MessageTypeEnum.Location ? placeOf(this.shown()) : null,
  );
  protected readonly typeLine = computed(() => lineOf(this.shown()));
}
