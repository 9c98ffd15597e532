import { Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { MessageService } from '@api/messages/message.service';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { startServiceWorker } from '@base/service-worker';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Chat } from '@core/models/chats/chat';
import { InternalCallState } from '@core/models/calls/call-state';
import { Message } from '@core/models/chats/message';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import {
  ActiveSidebarTypeEnum,
  SetActiveSidebarChatAction,
  SetActiveSidebarChatTypeAction,
} from '@core/store/active-sidebar';
import { selectCurrentlyEditingForm } from '@core/store/currently-editing-form';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { Subject } from 'rxjs';
import { ChatActionsService } from '../chats/chat-actions.service';
import { ChatService } from '../chats/chat.service';
import { OutgoingMessageService } from '../sending/outgoing-message.service';
import { MessageQueueService } from '../sending/message-queue.service';

const DEFAULT_ICON = './assets/images/notice.png';
/** A notice does not wait longer for its picture: later ones wait for it, to keep their order. */
const PICTURE_TIMEOUT_MS = 2000;
const PICTURE_PX = 256;
const WORKER_SCRIPT = 'assets/notices/worker.js';

interface Notice {
  /** What it is about. */
  source: any;
  /** Outside the shell: the browser's own notice. */
  shown?: { close(): unknown };
}

/** Desktop notices: raises them, takes them away, and opens what a clicked one is about. */
@Injectable({ providedIn: 'root' })
export class PushService {
  private readonly store = inject(Store);
  private readonly session = inject(TolvarinService);
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly router = inject(Router);
  private readonly translate = inject(TranslateService);
  private readonly chats = inject(ChatService);
  private readonly chatActions = inject(ChatActionsService);
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly messages = inject(MessageService);
  private readonly queue = inject(MessageQueueService);

  /** What a click leads to while a form is open that it would throw away; run it once the user has agreed. */
  readonly navigationRequest$ = new Subject<() => void>();
  private readonly currentlyEditingForm = this.store.selectSignal(selectCurrentlyEditingForm);
  private readonly pushSourceMap = new Map<string, Notice>();
  private lastNotice = Promise.resolve();
  private question?: Promise<NotificationPermission>;

  constructor() {
    this.session.ended$.subscribe(() => this.withdraw(() => true));
    this.shell?.onNotificationClicked((key) => this.onClick(key));
    this.shell?.onNotificationReply(({ chatId: key, text }) => {
      const chat = this.pushSourceMap.get(key)?.source?.chat as Chat | undefined;
      this.pushSourceMap.delete(key);
      if (chat) this.onReply(chat, text);
    });
    navigator.serviceWorker?.addEventListener('message', ({ data }) => this.onClick(data.key, data.address));
  }

  /** `source` is what the notice is about; a click on it opens that. */
  emit(title: string, body: string, icon: string, source: unknown): void {
    const { desktopNotifications, userInfo, muteNotificationsDuringCall, callState } = this.session;
    if (!desktopNotifications || userInfo?.userStatus?.notifications === false) return;
    // What came just as the line was lost or back may be told twice.
    if (source instanceof Message && source.id && this.isAnnounced(source.id)) return;
    const silent = muteNotificationsDuringCall && callState !== InternalCallState.Idle;
    const key = crypto.randomUUID();
    this.pushSourceMap.set(key, { source });
    const show = this.shell ? this.showInShell : this.showInBrowser;
    this.lastNotice = show.call(this, key, title, body, icon, silent).catch((error: unknown) => {
      this.pushSourceMap.delete(key);
      console.error('[DESKTOP NOTIFICATION]: Error creating notification', error);
    });
  }

  /** Takes away the notice of a message that was read or deleted. */
  msgDeleted(messageId: number): void {
    this.withdraw((source) => source instanceof Message && source.id === messageId);
  }

  /** Takes away the notices whose source is over, also those that are not shown yet. */
  withdraw(isOver: (source: unknown) => boolean): void {
    for (const [key, { source }] of this.pushSourceMap) if (isOver(source)) this.close(key);
  }

  /** The address is for a notice from before a reload. */
  onClick(key: string, address?: string): void {
    const source = this.pushSourceMap.get(key)?.source;
    this.close(key);
    if (this.shell) this.shell.focusWindow();
    else window.focus();
    // One from before a reload, or withdrawn just now.
    if (!source && !address) return;
    const open = () => (source ? this.open(source) : location.assign(address!));
    if (this.currentlyEditingForm()) this.navigationRequest$.next(open);
    else open();
  }

  /** Sends an answer typed into a notice. One that fails waits in its chat, and the user is told. */
  onReply(chat: Chat, text: string): void {
    const message = this.outgoingMessages.createMessage(text, null, chat);
    this.queue.add(message).onProcessed.subscribe((sent) => {
      if (!sent.sendingError) return this.chatActions.noteWriting(chat);
      const say = (key: string) => this.translate.instant(key, { chat: chat.name }) as string;
      this.emit(say('pushNotification.replyFailed.title'), say('pushNotification.replyFailed'), '', sent);
    });
  }

  @LOG('PushService')
  async getLog(): Promise<ComponentLog> {
    return { currentlyEditingForm: this.currentlyEditingForm(), pushSourceMap: this.pushSourceMap.size };
  }

  private isAnnounced(messageId: number): boolean {
    return [...this.pushSourceMap.values()].some(
      ({ source }) => source instanceof Message && source.id === messageId,
    );
  }

  private open(source: any): void {
    if (source instanceof Message && source.chat) {
      const { type, id } = source.chat;
      // The open chat may be far up among older messages. Any other begins where the user stopped reading.
      if (source.id && this.chats.isActiveChat(source.chat)) this.messages.showMessageInChat(source);
      else void this.router.navigate(['/chats/messages', type, id]);
    } else if (source?.type !== 'authorization-request') {
      this.store.dispatch(new SetActiveSidebarChatTypeAction(ActiveSidebarTypeEnum.Notifications));
      this.store.dispatch(new SetActiveSidebarChatAction(true));
    }
  }

  private close(key: string): void {
    const notice = this.pushSourceMap.get(key);
    if (!notice) return;
    this.pushSourceMap.delete(key);
    notice.shown?.close();
    this.shell?.closeNotification(key);
  }

  private async showInShell(key: string, title: string, body: string, icon: string, silent: boolean) {
    const before = this.lastNotice;
    const picture = await imageOf(icon).catch(() => imageOf(DEFAULT_ICON));
    await before;
    // The message may have been read while the picture was on its way.
    if (this.pushSourceMap.has(key)) this.shell!.showNotification(picture, title, body, key, silent);
  }

  private async showInBrowser(key: string, title: string, body: string, icon: string, silent: boolean) {
    // Each look at it stops the page until the browser has answered.
    const { permission } = Notification;
    // Once a page: whoever closes the question unanswered is left alone.
    if (permission === 'default') this.question ??= askInNextAction();
    const notice = this.pushSourceMap.get(key);
    if (!notice) return;
    if (permission !== 'granted') return void this.pushSourceMap.delete(key);
    // Of the same message in several tabs, the browser shows one.
    const tag = notice.source instanceof Message && notice.source.id ? `message-${notice.source.id}` : key;
    const options = { body, icon: new URL(icon || DEFAULT_ICON, document.baseURI).href, tag, silent };
    try {
      const shown = new Notification(title, options);
      shown.onclick = () => this.onClick(key);
      notice.shown = shown;
    } catch {
      await this.showByWorker(key, title, options);
    }
  }

  /** Browsers on phones refuse the notices of a page, but not those of a service worker. */
  private async showByWorker(key: string, title: string, options: NotificationOptions): Promise<void> {
    const worker = await startServiceWorker(WORKER_SCRIPT);
    const notice = this.pushSourceMap.get(key);
    if (!notice) return;
    const chat = notice.source?.chat as Chat | null | undefined;
    const address = new URL(chat ? `#/chats/messages/${chat.type}/${chat.id}` : '#/', document.baseURI).href;
    await worker.showNotification(title, { ...options, data: { key, address } });
    notice.shown = {
      close: async () => (await worker.getNotifications(options)).forEach((shown) => shown.close()),
    };
    // It was read meanwhile.
    if (!this.pushSourceMap.has(key)) notice.shown.close();
  }
}

/** Not every browser shows the question unless it answers a click or a key. */
function askInNextAction(): Promise<NotificationPermission> {
  return new Promise((resolve) => {
    const ended = new AbortController();
    const ask = () => {
      // Keys like Escape do not count.
      if (!navigator.userActivation.isActive) return;
      ended.abort();
      resolve(Notification.requestPermission());
    };
    for (const type of ['click', 'keydown'])
      addEventListener(type, ask, { capture: true, signal: ended.signal });
  });
}

/** The bytes of a picture as base64. */
async function imageOf(address: string): Promise<string> {
  if (!address) throw new Error('There is no picture.');
  const response = await fetch(address, { signal: AbortSignal.timeout(PICTURE_TIMEOUT_MS) });
  if (!response.ok || !response.headers.get('content-type')?.startsWith('image/'))
    throw new Error(`${address} is no picture.`);
  const picture = await response.blob();
  const isKnown = /png|jpeg/.test(picture.type);
  return SubtleCryptoWrapper.ab2base64(await (isKnown ? picture : await drawnAsPng(picture)).arrayBuffer());
}

/** Desktops show no drawings, and not every format. */
async function drawnAsPng(picture: Blob): Promise<Blob> {
  const image = new Image();
  image.src = URL.createObjectURL(picture);
  try {
    await image.decode();
    const scale = PICTURE_PX / Math.max(image.width, image.height);
    const canvas = new OffscreenCanvas(image.width * scale, image.height * scale);
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
    return await canvas.convertToBlob();
  } finally {
    URL.revokeObjectURL(image.src);
  }
}
