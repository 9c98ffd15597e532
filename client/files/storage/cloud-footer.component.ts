/*
 * Draws the quota from the store as a track with two buttons, one as wide as the personal share
 * and one as wide as the total use, above a line of figures. A click on a button puts its share
 * into a signal, which selects the text in the status region. Escape on a button or a click
 * outside the track clears it. Without a quota in the store nothing is rendered.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { selectQuota } from '@core/store/quota';
import { ClickOutsideDirective } from '@kit/directives/click-outside.directive';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * German notation whatever the language of the interface, with one or two decimals: 2 becomes
 * "2,0", 0.126 becomes "0,13" and 1234.5 becomes "1.234,5".
 */
const figures = new Intl.NumberFormat('de', { minimumFractionDigits: 1, maximumFractionDigits: 2 });

/**
 * The button for 'chat' is as wide as the total use, yet its text gives the chat figures and
 * starts where the personal share ends. With 30 percent personal and 50 percent in all, the bar is
 * 50 wide and the text begins at 30.
 */
type Share = 'personal' | 'chat';

/** How much of their quota the user has filled, in their own storage and in chats. */
@Component({
  selector: 'app-cloud-footer',
  imports: [ClickOutsideDirective, TranslatePipe],
  template: `
    @if (quota(); as quota) {
      @let personalName = 'dashboard.cloud.cloudFooter.cloudFooterUsage.personal_storage' | translate;
      @let chatName = 'dashboard.cloud.cloudFooter.cloudFooterUsage.chat_storage' | translate;
      <h2>{{ 'dashboard.cloud.cloudFooter.cloudFooterUsage.title' | translate }}</h2>
      <div class="track" (appClickOutside)="shown.set(null)">
        <button
          type="button"
          class="personal"
          animate.enter="slide-right-enter"
          [style.width.%]="quota.personalUsedPercent"
          [attr.aria-label]="personalName"
          [attr.aria-expanded]="shown() === 'personal'"
          (click)="shown.set('personal')"
          (keydown.escape)="shown.set(null)"
        ></button>
        <button
          type="button"
          class="total"
          animate.enter="slide-right-enter"
          [class.quota-warning]="quota.usedPercent >= 80 && quota.usedPercent < 95"
          [class.quota-alert]="quota.usedPercent >= 95"
          [style.width.%]="quota.usedPercent"
          [attr.aria-label]="chatName"
          [attr.aria-expanded]="shown() === 'chat'"
          (click)="shown.set('chat')"
          (keydown.escape)="shown.set(null)"
        ></button>
        <div role="status">
          @if (shown() === 'personal') {
            <p class="share own">
              {{ personalName }}<br /><bdi>{{ amount(quota.personalUsedValue, quota.personalUsedUnit) }}</bdi>
            </p>
          } @else if (shown() === 'chat') {
            <p class="share" [style.inset-inline-start.%]="quota.personalUsedPercent">
              {{ chatName }}<br /><bdi>{{ amount(quota.chatUsedValue, quota.chatUsedUnit) }}</bdi>
            </p>
          }
        </div>
      </div>
      <p>
        <bdi>{{ amount(quota.usedValue, quota.usedUnit) }}</bdi>
        {{ 'dashboard.cloud.cloudFooter.cloudFooterUsage.of' | translate }}
        <bdi>{{ amount(quota.maxValue, quota.maxUnit) }}</bdi>
        {{ 'dashboard.cloud.cloudFooter.cloudFooterUsage.used' | translate }}
      </p>
    }
  `,
  styleUrl: './cloud-footer.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudFooterComponent {
  protected readonly quota = inject(Store).selectSignal(selectQuota);
  /**
   * Null while no text is shown. A single value holds both cases, so opening one share closes the
   * other.
   */
  protected readonly shown = signal<Share | null>(null);

  /**
   * Value and unit have to come as a pair from the quota, since nothing is converted here.
   */
  protected amount(value: number, unit: string): string {
    return `${figures.format(value)} ${unit}`;
  }
}
