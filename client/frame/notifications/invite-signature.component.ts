import { ChangeDetectionStrategy, Component, computed, inject, input, resource } from '@angular/core';
import type { ChannelInvite } from '@core/models/chats/chat';
import { KeySignatureFailureReasons, KeySignatureStatusEnum } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';

const TEXTS = 'dashboard.chats.sidebar.chatKeySignature';
const { Valid, Invalid, NoSignatureAttached } = KeySignatureStatusEnum;

const looks = {
  [Valid]: { icon: IconBaseEnum.CheckGreen, text: `${TEXTS}.validSignature.title` },
  [NoSignatureAttached]: { icon: IconBaseEnum.QuestionYellow, text: `${TEXTS}.noAttachedSignature.title` },
  [Invalid]: { icon: IconBaseEnum.AlertRed, text: `${TEXTS}.invalidSignature.title` },
};

/** Whether the chat key that came with an invitation is signed by its sender. */
@Component({
  selector: 'app-invite-signature',
  imports: [IconComponent, SpinnerComponent, TranslatePipe],
  template: `
    @if (verdict(); as verdict) {
      <app-icon [icon]="verdict.icon" />
      <span>
        {{ verdict.text | translate }}
        @if (verdict.isVerified) {
          {{ 'dashboard.chats.sidebar.chatKeySignature.userVerified' | translate }}
        }
        @if (verdict.expiry) {
          <br />{{ 'dashboard.chats.sidebar.chatKeySignature.invalidSignature.reasonExpired' | translate }}
          {{ verdict.expiry }}
        }
      </span>
    } @else {
      <app-spinner />
    }
  `,
  styles: `
    :host {
      display: flex;
      gap: 6px;
      margin-block-start: var(--space-2);
      font: var(--type-meta);
      font-weight: 600;
    }

    :host(.valid) {
      color: var(--success-text);
    }

    :host(.no-signature-attached) {
      color: var(--attention-text);
    }

    :host(.invalid) {
      color: var(--danger);
    }

    app-icon,
    app-spinner {
      flex: none;
      width: 16px;
      height: 16px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class]': 'verdict()?.status' },
})
export class InviteSignatureComponent {
  readonly invite = input.required<ChannelInvite>();
  private readonly encryption = inject(EncryptionService);

  /** Each reload of the list brings the same invitation as a new object. */
  private readonly key = computed(() => this.invite().key);
  private readonly check = resource({
    params: this.key,
    loader: () => this.encryption.checkAccessKeySignatureForChat(this.invite().channel),
  });
  protected readonly verdict = computed(() => {
    if (this.check.isLoading()) return null;
    const result = this.check.hasValue() ? this.check.value() : undefined;
    const status = result?.accessKeySignature ?? Invalid;
    const isExpired = result?.failureReason === KeySignatureFailureReasons.Expired;
    return {
      status,
      text: looks[status].text,
      icon: isExpired ? IconBaseEnum.ClockExpired : looks[status].icon,
      isVerified: status === Valid && result?.keySenderVerified,
      expiry: isExpired && dayjs.unix(this.invite().keyExpiryTimestamp ?? 0).format('DD.MM.YYYY'),
    };
  });
}
