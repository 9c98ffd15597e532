import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Router } from '@angular/router';
import { hasWords, readDocument } from '@core/models/chats/editor-document';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { hasStayingSession } from '@core/storage/encrypted-local-storage';
import { PersistedCollection } from '@core/storage/persisted-collection';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { PendingUploadsService } from '@files/entries/pending-uploads';
import { ScreenRecorder } from '@files/entries/screen-recorder';
import { TransferActivityService } from '@files/entries/transfer-activity';
import { DeviceEncryption } from '@crypto/device-encryption';
import { ButtonComponent } from '@kit/button/button.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { UnsentMessagesService } from '@messaging/sending/unsent-messages.service';
import { TranslateService } from '@ngx-translate/core';

/** By the type and the id of their chat. */
type Drafts = Record<string, Record<string, string>>;

/** Ends the session on this device, after asking. */
@Component({
  selector: 'app-sign-out-settings',
  imports: [ButtonComponent, CardComponent, SettingsPageComponent],
  template: `
    <app-settings-page title="dashboard.settings.signOut.title" icon="signOut">
      <app-card description="dashboard.settings.signOut.description">
        <app-button
          type="button"
          text="dashboard.settings.signOut.button"
          buttonType="containedButton"
          (clicked)="logout()"
        />
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SignOutSettingsComponent {
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(DeviceEncryption);
  private readonly unsent = inject(UnsentMessagesService);
  private readonly uploads = inject(PendingUploadsService);
  private readonly recorder = inject(ScreenRecorder);
  private readonly transfers = inject(TransferActivityService);
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly translate = inject(TranslateService);
  @persistedField(StorageKey.MessageStore) private accessor drafts: Drafts | null = null;
  private readonly broadcastDrafts = new PersistedCollection<string>(StorageKey.BroadcastDrafts);

  protected async logout(): Promise<void> {
    const say = (key: string, parameters?: object): string =>
      this.translate.instant(`dashboard.settings.signOut.modal.${key}`, parameters);
    const [messages, drafts, files] = [this.unsent.count(), this.countDrafts(), this.countWaitingFiles()];
    const lost = [
      ...(messages ? [say('unsent', { count: messages })] : []),
      ...(drafts ? [say('drafts', { count: drafts })] : []),
      ...(files ? [say('files', { count: files })] : []),
      ...(this.transfers.hasUnfinishedUploads() ? [say('uploads')] : []),
    ];
    // The log-out deletes what both keep in the same databases.
    const endsOther = !this.session.stayLoggedIn && hasStayingSession();
    const folders = (await this.shell?.getSyncedFolders().catch(() => [])) ?? [];
    const isConfirmed = await this.dialogs.confirm({
      title: 'dashboard.settings.signOut.modal.title',
      message: [
        ...(lost.length ? [...lost, say('lost')] : [say('desc')]),
        ...((await this.encryption.owesKeys()) ? [say('absent')] : []),
        ...(endsOther ? [say('other')] : []),
        ...(folders.length ? [say('syncs', { folders: folders.join(', ') })] : []),
      ].join(' '),
      confirm: 'dashboard.settings.signOut.modal.confirm',
      cancel: 'dashboard.settings.signOut.modal.cancel',
    });
    if (isConfirmed) await this.router.navigateByUrl('/logout');
  }

  private countDrafts(): number {
    const documents = Object.values(this.drafts ?? {}).flatMap((byChat) =>
      Object.values(byChat).map(readDocument),
    );
    const broadcasts = this.broadcastDrafts.values().filter((text) => text.trim());
    return documents.filter((document) => document && hasWords(document)).length + broadcasts.length;
  }

  /** A recording may be in its dialog already, have ended elsewhere, or still run. */
  private countWaitingFiles(): number {
    const running = this.recorder.currentCapture();
    const recordings = [...this.recorder.recordings.values()].flat();
    return new Set([...this.uploads.unsent(), ...recordings, ...(running?.chat ? [running] : [])]).size;
  }
}
