import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import type { ByteSource } from '@base/crypto/constants';
import { ab2HexString } from '@base/crypto/encodings';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { type Chat, chatKey } from '@core/models/chats/chat';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { FeedbackService } from '@core/services/feedback.service';
import { WindowFocusService } from '@core/services/window-focus.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { EncryptionService } from '@crypto/encryption.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ChatUpgradesService } from '@messaging/chats/chat-upgrades.service';
import { SocketService } from '@messaging/events/socket.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { filter, merge } from 'rxjs';
import { ChatKeyCareService, usesChatKey } from './chat-key-care.service';
import { type KeyRequest, MissingKeysService } from './missing-keys.service';

type KeyDialog = 'noKey' | 'invalidSignature';

const TEXTS = 'dashboard.chats.corruptEncryptionOverlay.';
const requestDialogs = {
  undecryptable: { title: `${TEXTS}title`, text: `${TEXTS}description1`, button: `${TEXTS}requestButton` },
  requested: { title: `${TEXTS}title2`, text: `${TEXTS}description2`, button: `${TEXTS}requestAgainButton` },
};

/** Looks after the key of the open chat: asks for a missing one, warns of a doubtful one, hands it to members. */
@Component({
  selector: 'app-chat-keys',
  imports: [DIALOG_PARTS],
  templateUrl: './chat-keys.component.html',
  styles: `
    .notice {
      position: absolute;
      z-index: 2;
      inset-block-start: var(--space-2);
      inset-inline: var(--space-4);
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
      padding-block: var(--space-2);
      padding-inline: var(--space-4) var(--space-2);
      border-radius: var(--radius-l);
      background: var(--raised);
      box-shadow: var(--shadow-2);
      font: var(--type-note);
    }

    span {
      flex: 1 1 200px;
    }

    .buttons {
      display: flex;
      gap: var(--space-2);
      margin-inline-start: auto;
    }

    @media (max-width: 414px) and (max-height: 915px) {
      .buttons {
        flex-direction: column;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatKeysComponent {
  readonly chat = input.required<Chat>();
  /** The messages can be read with a key that was not there before. */
  readonly keyChanged = output<void>();
  private readonly care = inject(ChatKeyCareService);
  private readonly upgrades = inject(ChatUpgradesService);
  private readonly missingKeys = inject(MissingKeysService);
  private readonly socket = inject(SocketService);
  private readonly feedback = inject(FeedbackService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);
  private readonly encryption = inject(EncryptionService);
  private readonly router = inject(Router);

  protected readonly dialog = signal<KeyDialog | null>(null);
  protected readonly requestDialog = computed(() =>
    this.dialog() === 'noKey'
      ? requestDialogs[this.chat().keyRequested ? 'requested' : 'undecryptable']
      : null,
  );
  protected readonly keyRequests = signal<readonly KeyRequest[]>([]);
  protected readonly openRequests = computed(() =>
    this.keyRequests().filter((request) => this.missingKeys.isOpen(request)),
  );
  private readonly identity = computed(() => chatKey(this.chat()));
  /** What the checks depend on. The stored record is shown first, and the server's may differ. */
  private readonly keyState = computed(() => {
    const { encrypted, key, keySignature, keyExpiryTimestamp } = this.chat();
    return [this.identity(), encrypted, key, keySignature, keyExpiryTimestamp].join();
  });
  /** The result of the last check; `accessKey` is empty when the key did not open. */
  private readonly opened = signal<{ identity: string; accessKey: string } | null>(null);
  private readonly canGiveKey = computed(() => {
    const opened = this.opened();
    return opened?.identity === this.identity() && !!opened.accessKey && !this.chat().keyRequested;
  });
  private readonly lacksKey = computed(() => {
    const opened = this.opened();
    return opened?.identity === this.identity() && !opened.accessKey;
  });
  private readonly membersWithoutKeys = computed(() => this.chat().membersWithoutKeysCount);
  private opening: Promise<ByteSource | null> = Promise.resolve(null);

  constructor() {
    effect(() => {
      this.keyState();
      untracked(() => void this.check());
    });
    const store = inject(Store);
    const lists = [selectActiveCompanyChannels, selectConversations].map((list) => store.selectSignal(list));
    effect(() => {
      const chats = lists.flatMap((list) => list());
      untracked(() => void this.care.signAhead(chats));
    });
    const { reconnect$ } = inject(SocketConnectionService);
    const { hasWindowFocus$ } = inject(WindowFocusService);
    effect((onCleanup) => {
      this.identity();
      this.keyRequests.set([]);
      if (!this.canGiveKey()) return;
      if (this.membersWithoutKeys()) untracked(() => void this.listRequests());
      // The chat's record may be older than the loss of a key.
      const requests = merge(
        this.socket.keyRequest$,
        reconnect$.pipe(filter(() => !!this.membersWithoutKeys())),
        // Nothing tells that a request was answered on another device.
        hasWindowFocus$.pipe(filter((hasFocus) => hasFocus && !!untracked(this.openRequests).length)),
      ).subscribe(() => void this.listRequests());
      onCleanup(() => requests.unsubscribe());
    });
    // What is written without the key waits: its writer has to know why, also after they closed the question.
    inject(MessageQueueService)
      .added$.pipe(
        filter(({ chat }) => this.lacksKey() && !!chat?.is(this.chat())),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.dialog.set('noKey'));
  }

  protected async sendMissingKeys(): Promise<void> {
    const [chat, requests] = [this.chat(), this.openRequests()];
    this.keyRequests.set([]);
    await this.missingKeys.serve(requests);
    // Those that could not be served show again.
    if (chat.is(this.chat()) && !this.keyRequests().length) this.keyRequests.set(requests);
  }

  protected async resetContentKey(): Promise<void> {
    this.dialog.set(null);
    const isRequested = await this.care.requestKey(this.chat());
    this.feedback.setFeedback({
      type: isRequested ? 'success' : 'error',
      text: this.text(`dashboard.chats.requestKey${isRequested ? 'Message' : 'Failed'}`),
      milliseconds: 3000,
    });
  }

  protected async ignoreSignature(): Promise<void> {
    if (await this.care.updateCheckAccessKeySignature(this.chat())) this.dialog.set(null);
    else this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
  }

  private async check(): Promise<void> {
    const [chat, identity, state] = [this.chat(), this.identity(), this.keyState()];
    const isCurrent = () => state === this.keyState();
    this.dialog.set(null);
    if (!chat.membership.isMember) return;
    // The chat's record says so itself once it is encrypted, and the view opens anew.
    if (!chat.encrypted) return void this.upgrades.checkForEncryptionUpgrade(chat);
    if (!usesChatKey(chat)) return;
    // One after the other: the key that the first page was read with must be known when the next one opens.
    const key = await (this.opening = this.opening.then(() => this.care.openKey(chat)));
    if (identity !== this.identity()) return;
    const before = this.opened();
    const accessKey = key ? ab2HexString(key) : '';
    this.opened.set({ identity, accessKey });
    // A key that was only signed anew opens the same messages.
    if (key && before?.identity === identity && before.accessKey !== accessKey) this.keyChanged.emit();
    if (!isCurrent()) return;
    if (!key) return this.lookForKey(chat);
    if (!(await this.care.checkForSignatureUpdate(chat)) && isCurrent()) this.dialog.set('invalidSignature');
  }

  private async lookForKey(chat: Chat): Promise<void> {
    this.dialog.set('noKey');
    // Nobody's copy of the chat's key would open with keys that the user has replaced elsewhere.
    if (await this.encryption.isReplaced()) void this.router.navigateByUrl('/start/set-private-key');
    else await this.upgrades.checkForEncryptionUpgrade(chat);
  }

  private async listRequests(): Promise<void> {
    const chat = untracked(this.chat);
    const requests = await this.missingKeys.listRequests(chat);
    if (chat.is(this.chat()) && this.canGiveKey()) this.keyRequests.set(requests);
  }

  private text(key: string): string {
    return this.translate.instant(key) as string;
  }
}
