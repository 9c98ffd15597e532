/*
 * Puts one root object in front of the Megolm service and registers it under three tokens, so the
 * service's module is imported only once something needs it. `init` stores the user's keys and
 * starts the load, and the first load that succeeds hands them to the service and forgets them.
 * Encrypting and sharing history go through `require`, which throws when there is no service.
 * Decrypting yields null instead, and the remaining calls use the service only if it is already
 * there.
 */
import { inject, Injectable, Injector, type Provider } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import type { Json } from '@core/models/reading';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { DeviceEncryption } from '@crypto/device-encryption';
import type { MxDeviceKeys } from '@crypto/key-records';
import type { MegolmEncryptionService } from '@e2ee/megolm-encryption.service';
import { firstValueFrom, Subject } from 'rxjs';
import { loadMessaging } from './provide-messaging';
import { type LateClearText, MegolmDecryption, type MegolmEvent } from './receiving/megolm-decryption';
import { MegolmEncryption } from './sending/megolm-encryption';
import { NotSendable } from './sending/not-sendable';

/** Stands for the device encryption, whose code is fetched only where its flag is on. */
@Injectable({ providedIn: 'root' })
class LazyDeviceEncryption implements DeviceEncryption, MegolmEncryption, MegolmDecryption {
  private readonly injector = inject(Injector);
  /** As at the start: switching the flag takes a reload. */
  private readonly isOn = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.Megolm);

  /**
   * A subject of its own, so that it can be subscribed to before the service exists; `load` feeds
   * it from the service later.
   */
  readonly pendingEventDecrypted$ = new Subject<LateClearText>();
  private service?: MegolmEncryptionService;
  /** Kept until the code is there: a download that fails is tried again at the next use. */
  private userKeys?: Parameters<DeviceEncryption['init']>;

  get ready(): boolean {
    return !!this.service?.ready;
  }

  get libraryLoaded(): boolean {
    return !!this.service?.libraryLoaded;
  }

  /** The client's start does not wait for it. */
  async init(...userKeys: Parameters<DeviceEncryption['init']>): Promise<void> {
    this.userKeys = userKeys;
    void this.load();
  }

  async finishBackup(): Promise<void> {
    await this.service?.finishBackup();
  }

  /**
   * False also while the service is not loaded, so a false does not prove that the keys are
   * malformed.
   */
  isValidDeviceKeys(keys: unknown): keys is MxDeviceKeys {
    return !!this.service?.isValidDeviceKeys(keys);
  }

  async verifySignature(...details: Parameters<DeviceEncryption['verifySignature']>): Promise<boolean> {
    return !!this.service?.verifySignature(...details);
  }

  async megolmEncryptMessage(chat: Chat, type: string, content: Json): Promise<Json> {
    return (await this.require()).megolmEncryptMessage(chat, type, content);
  }

  async megolmShareHistoryWithUsers(chat: Chat, users: readonly User[]): Promise<void> {
    return (await this.require()).megolmShareHistoryWithUsers(chat, users);
  }

  async megolmParseParkedKeysForChat(chat: Chat): Promise<void> {
    await this.service?.megolmParseParkedKeysForChat(chat);
  }

  /**
   * With the flag off or after a failed download this gives null, the same answer as for a missing
   * key, so the caller parks the message.
   */
  async decryptEvent(event: MegolmEvent) {
    return (this.service ?? (await this.load()))?.megolmDecryptEvent(event) ?? null;
  }

  /**
   * A switched-off flag gives `NotSendable`, a failed download a plain `Error`, so callers can
   * tell the two apart.
   */
  private async require(): Promise<MegolmEncryptionService> {
    if (!this.isOn) throw new NotSendable('The device encryption is switched off.');
    const service = await this.load();
    if (!service) throw new Error('The device encryption could not be loaded.');
    return service;
  }

  /**
   * Catches a failed import and then resolves to undefined, which lets `init` and `loadOnceBack`
   * start it without awaiting it.
   */
  private async load(): Promise<MegolmEncryptionService | undefined> {
    if (!this.isOn) return undefined;
    try {
      // `loadMessaging` has to be through before the injector builds the service, because the
      // factories of `ChatFinder` and `MessageFactory` throw until then.
      const [module] = await Promise.all([import('@e2ee/megolm-encryption.service'), loadMessaging()]);
      // Several calls may wait for the import together. Only the first to arrive subscribes; a
      // second subscription would pass on each late text twice.
      if (!this.service) {
        this.service = this.injector.get(module.MegolmEncryptionService);
        this.service.megolmPendingEventDecrypted$.subscribe(({ originalEvent, sessionId, decrypted }) =>
          this.pendingEventDecrypted$.next({ messageId: originalEvent.getMessageId(), sessionId, decrypted }),
        );
      }
      // Not awaited: callers get the service while its `init` may still be running. Clearing the
      // keys next keeps later loads from starting `init` again.
      if (this.userKeys) void this.service.init(...this.userKeys);
      this.userKeys = undefined;
    } catch (error) {
      console.error('[ERROR] the device encryption could not be loaded', error);
      if (this.userKeys) void this.loadOnceBack();
    }
    return this.service;
  }

  /** Until its keys are published, nobody writes for this device. */
  private async loadOnceBack(): Promise<void> {
    const { SocketConnectionService } = await import('@core/push/socket-connection.service');
    await firstValueFrom(this.injector.get(SocketConnectionService).reconnect$);
    // Another call may have loaded the service in the meantime and used up the keys. If this load
    // fails as well, it waits for the next reconnect.
    if (this.userKeys) void this.load();
  }
}

/**
 * `useExisting` makes the three tokens share one instance; with `useClass` each would hold its own
 * service, keys and subject.
 */
export const provideDeviceEncryption = (): Provider[] =>
  [DeviceEncryption, MegolmEncryption, MegolmDecryption].map((provide) => ({
    provide,
    useExisting: LazyDeviceEncryption,
  }));
